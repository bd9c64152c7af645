// Boost.JSON's own code, since not every distribution has it as a static library.
#include <boost/json/src.hpp>
