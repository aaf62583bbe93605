#include "src/bmic/controller_features.h"

interlocked<uint32_t> ctlr_feature_flags;
controller_options ctlr_feature_record;
