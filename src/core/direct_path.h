// The host's direct path to drives, past the controller.
#pragma once

// Decides again which units and drives the host may reach directly.
void aio_reevaluate_paths();
