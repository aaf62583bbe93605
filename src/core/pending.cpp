// Answers for what isn't built yet.
#include "src/core/drive_queue.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
spin_lock drive_queue_lock;
