// Compiled into every library that makes an OrlSequenceDataEnvironment.

#include <kelo/environment.h>

KUtils::Color OrlSequenceDataEnvironment::computeEnvironment(KUtils::KeloContext& ctx) const {
    return getEnvironmentColor(ctx);
}
