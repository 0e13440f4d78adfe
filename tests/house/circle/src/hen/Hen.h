#include "src/egg/Egg.h"
