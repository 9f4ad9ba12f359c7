#include <kelo/environment.h>

KUtils::Color OrlSequenceDataEnvironment::computeEnvironment(KUtils::KeloContext& ctx) const {
    return getEnvironmentColor(ctx);
}
