#pragma once

struct logical_cfg;  // src/ris/logical_cfg.h

// Orders the members of a new unit so that a box's loss takes as little redundancy as possible. In
// a hybrid mirror the solid-state ones come first.
void reorder_drive_map(logical_cfg& unit);
