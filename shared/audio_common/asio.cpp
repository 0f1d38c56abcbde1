// Asio's own code, compiled once for the whole system.
#include <boost/asio/impl/src.hpp>
