// The deferred flash of drive firmware: a tool stores a request on each drive, and the next start
// plays it to the drive, as long as the host leaves the drives alone.
//
// A drive records that its flash has begun before the first command goes out. So a flash that was
// cut off isn't repeated. The drive is set up again, and the outcome stored, as soon as its own
// commands are done. Where the host wants the redundancy kept, a drive's flash begins only while
// its redundant units are OK.
#pragma once

// Flashes all drives that have a request, before the background task enters its loop.
void ddff_scan_drives();
