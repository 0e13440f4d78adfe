// What every host needs beside drawing: the services that it lends to the library, texts in and out of
// UTF-16, files, and the exceptions that files and archives throw.
//
// Host().onVerify hears of mistakes in calls, and of errors in writing PDF too, such as a full disk; those
// also throw. Answer false to go on.
#pragma once

#include "platform/base/Errors.h"
#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/common/ProtectedText.h"
#include "platform/common/Registry.h"
#include "platform/objects/File.h"
