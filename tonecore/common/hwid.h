// The hardware's identity, which names the product's and the user's documents. For the store's thread.
#pragma once

#include <string>

namespace tonecore {

// Asked for until an answer has come. Null until then.
const std::string* hwid();
void forget_hwid();

}  // namespace tonecore
