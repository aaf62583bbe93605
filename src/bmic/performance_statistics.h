// Performance statistics of units and drives, kept while pms_running of IoPathVars is set.
#pragma once

void pms_periodic_update();
