// Answers for what isn't built yet.
#include "src/bmic/controller_features.h"

uint32_t ctlr_feature_flags;
