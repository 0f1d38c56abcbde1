// Beast's own code, compiled once for the whole system.
#include <boost/beast/src.hpp>
