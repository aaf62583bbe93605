// The promise: whatever happens to disks and power within a unit's redundancy, what was
// acknowledged is there. SEED=first SEEDS=count runs any range of seeds; STORY=1 prints the steps
// of a storm with the log between them.
#include "tests/system/storm/storm.h"

using namespace host;

namespace {

// What the storms are there for.
const std::vector<std::string> faults_and_changes = {
    "unreadable blocks",
    "errors met",
    "hangs",
    "pulled disks",
    "lost contacts",
    "hurt spares",
    "spares started",
    "disks replaced",
    "disks plugged in again",
    "faults between lives",
    "clean restarts",
    "power cuts under load",
    "power cuts in starts",
    "power cuts in saves",
    "power cuts in rebuilds",
    "small reads past a cache",
    "rebuilds that go on in the next life",
    "power cuts before a failure is saved",
    "writes into an initialisation",
    "commands during rebuilds",
    "fault LEDs looked for",
    "arrays healed",
    "arrays broken",
    "blocks in the write hole",
    "reads of lost blocks",
    "blocks of redundancy checked",
    "units compared between steps",
    "members pulled at the end",
    "units made under load",
    "units deleted under load",
    "units grown under load",
    "units renumbered under load",
    "spares assigned",
    "spares taken away",
    "attempts to take a spare away at work",
    "spares that became members",
    "serving spares pulled",
    "mirrors split under load",
    "mirrors joined under load",
    "cache settings under load",
    "disk caches switched",
    "sleeps under load",
    "sleeps during a flash",
    "shutdowns out of a sleep",
    "flushes refused before a sleep",
    "units made on idle spares",
    "rescans under load",
    "disks erased",
    "tools at work beside bad blocks",
    "predicted failures",
    "members lost after a rebuild",
    "sources lost in a rebuild",
    "members lost beyond the redundancy",
    "power cuts in an operator's command",
    "settings changed under load",
    "units labelled under load",
    "resets under load",
    "resets injected under load",
    "controller resets",
    "device scans under load",
    "commands by the mailbox",
    "diagnostics under load",
    "loads with logs and statistics",
    "disks monitored under load",
    "debug lines under load",
};
// What becomes of posted writes.
const std::vector<std::string> changes_with_posted_writes = {
    "starts with preserved data", "units deleted under load", "units renumbered under load",
    "sleeps under load",          "controller resets",        "larger modules",
};

void blow_storms(board kind, uint64_t usual_seeds, const std::vector<std::string>& wanted) {
  run_seeds(usual_seeds, wanted, [=](uint64_t seed, tally& counts) {
    StormRun({.seed = seed}, counts, kind).TestBody();
  });
}

TEST(Storm, WhatWasAcknowledgedIsThere) { blow_storms(board::as_shipped, 16, faults_and_changes); }

TEST(WriteBackStorm, WhatWasAcknowledgedIsThere) {
  blow_storms(board::with_cache_module, 8, changes_with_posted_writes);
}

// Simulated threads switch only at service calls, and never show a race on a plain field.
TEST(WallClockStorm, WhatWasAcknowledgedIsThere) {
  tally counts;
  StormRun({.clock = clock_kind::wall, .seed = simulated().seed}, counts).short_storm();
  EXPECT_GT(counts["pulled disks"], 0u);
}

TEST(WallClockStorm, WhatWasAcknowledgedIsThereWithWriteBack) {
  tally counts;
  StormRun({.clock = clock_kind::wall, .seed = simulated().seed}, counts, board::with_cache_module)
      .short_storm();
  EXPECT_GT(counts["pulled disks"], 0u);
}

}  // namespace
