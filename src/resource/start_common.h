// The part of start-up that builds pools, tables, timers and the device layer's records.
#pragma once

void common_application_define();
