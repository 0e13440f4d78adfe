#include "src/hen/Hen.h"
