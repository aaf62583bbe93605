// Reads and writes of units, up to the point where the unit's RAID level takes over.
#include "src/drive/common/drive_params.h"
#include "src/parse/dispatch.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/scsi_targets/controller/mode_pages.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "tests/support/test_image.h"
#include "tests/unit/parse/host_path_fixture.h"

using testing::HasSubstr;

namespace {

constexpr uint8_t unit_number = 5;

class UnitIoTest : public HostPathTest {
 protected:
  UnitIoTest() {
    drive_params = drives_;
    unit.blocks_on_volume = 1000;
    at_drives = nullptr;
    // Stands in for the RAID level and only remembers the request, so a test decides when it
    // completes. The table holds plain function pointers, which is why at_drives is static; it is
    // cleared above because it outlives each fixture.
    raid_method_table[raid_0].submit = [](lreq_struct& request, logical_cfg&) {
      at_drives = &request;
    };
  }
  ~UnitIoTest() override {
    raid_method_table[raid_0].submit = nullptr;
    drive_params = nullptr;
  }

  // Returns the sense data; none when the request is on its way to the drives.
  bytes run(bytes cdb) {
    // Padded to 16 bytes so that the block count can be read from bytes 7 and 8 of any command.
    // The host's memory then fits the transfer: 1000 blocks get 512000 bytes.
    cdb.resize(16);
    const uint32_t blocks = cdb[7] * 256u + cdb[8];
    sent& command = make(cdb, blocks * 512);
    command.list->lun[0] = unit_number;
    command.list->lun[3] = 0x40;
    lreq_struct* request = accept(command);
    // The intake may already have refused the command, and then there is no request to dispatch.
    // In both cases the answer is read from the command's error buffer, which is empty if nothing
    // went wrong.
    if (request) dispatch_logical_request(*request);
    return command.sense_data();
  }
  bytes read(uint16_t block, uint16_t count) {
    return run({0x28, 0, 0, 0, uint8_t(block >> 8), uint8_t(block), 0, uint8_t(count >> 8),
                uint8_t(count)});
  }
  bytes write(uint16_t block) {
    // The 8 in the second byte is the FUA bit, which asks for a write through to the media.
    return run({0x2A, 0x08, 0, 0, uint8_t(block >> 8), uint8_t(block), 0, 0, 1});
  }
  // The pointer is cleared before the completion, so that a request which comes to the drives
  // again is seen as a new arrival.
  void finish() { logical_request_complete(std::exchange(at_drives, nullptr)); }

  TestImage image;
  logical_cfg& unit = image.add_unit(unit_number, raid_0, {0});
  static lreq_struct* at_drives;

 private:
  drive_params_entry drives_[MAX_BMIC_DRIVES] = {};
};
lreq_struct* UnitIoTest::at_drives;

TEST_F(UnitIoTest, OnlyBlocksOfTheUnitAreServed) {
  struct row {
    uint16_t block, count;
    bool served;
  };
  // The unit has 1000 blocks. Block 999 is the last, so one block from there is served and two are
  // not; a count of 0 is refused as well, even at a valid block.
  for (const row& expected : {row{0, 1, true}, row{999, 1, true}, row{0, 1000, true},
                              row{999, 2, false}, row{1000, 1, false}, row{5, 0, false}}) {
    SCOPED_TRACE(testing::PrintToString(expected.block));
    EXPECT_EQ(read(expected.block, expected.count), expected.served ? bytes{} : sense(5, 0x21));
    EXPECT_EQ(at_drives != nullptr, expected.served);
    if (at_drives) finish();
  }
}

// The helper run always addresses the unit of the fixture, so this command is made by hand. The
// number is found invalid on dispatch, not on acceptance.
TEST_F(UnitIoTest, NoUnitHasANumberAbove63) {
  sent& command = make({0x28, 0, 0, 0, 0, 0, 0, 0, 1}, 512);
  command.list->lun[0] = 64;
  command.list->lun[3] = 0x40;
  dispatch_logical_request(*accept(command));
  EXPECT_EQ(command.sense_data(), sense(5, 0x21));
}

TEST_F(UnitIoTest, TheStateOfTheUnitDecides) {
  struct row {
    uint8_t state;
    uint8_t flags;
    bytes answer;
  };
  // A degraded or rebuilding unit is still served. The two failed rows differ only in the flag,
  // which shows that ejection is reported ahead of the failure.
  const row rows[] = {{volume_DEGRADED, 0, {}},
                      {volume_REBUILDING, 0, {}},
                      {volume_FAILED, 0, sense(4, 0x3E, 1)},
                      {volume_FAILED, unit_ejected, sense(5, 0x68)},
                      {volume_ERASING, 0, sense(2, 4, 4)},
                      {volume_OVERHEATED, 0, sense(3, 0x11)}};
  for (const row& expected : rows) {
    unit.volume_state = expected.state;
    unit.unit_flags = expected.flags;
    EXPECT_EQ(read(0, 1), expected.answer) << uint32_t{expected.state};
    if (at_drives) finish();
  }
}

TEST_F(UnitIoTest, RefusesWithoutAnEngineOrAConfiguration) {
  // The fixture supplies a submit method for raid_0 alone. The second refusal comes with raid_0
  // back in place, so it is due to the abnormal state.
  unit.fault_tolerance_mode = raid_6;
  EXPECT_EQ(read(0, 1), sense(5, 0x68));
  unit.fault_tolerance_mode = raid_0;
  IoPathVars.abnormal_volume_state = 1;
  EXPECT_EQ(read(0, 1), sense(5, 0x68));
}

TEST_F(UnitIoTest, ProtectionIsForReadsAndWritesApart) {
  unit.unit_flags = unit_write_protected;
  EXPECT_EQ(read(0, 1), bytes{});
  finish();
  EXPECT_EQ(write(0), sense(7, 0x27));
  unit.unit_flags = unit_read_protected;
  EXPECT_EQ(read(0, 1), sense(7, 0x30));
  EXPECT_EQ(write(0), bytes{});
  finish();
}

TEST_F(UnitIoTest, RequestsAreCountedWhileTheyAreAtTheDrives) {
  const interlocked<uint32_t>& of_unit = IoPathVars.io_vars[unit_number].active_host_request_count;
  read(0, 1);
  // Frees the pointer for the second read, so that two requests are at the drives together.
  lreq_struct* first = std::exchange(at_drives, nullptr);
  read(1, 1);
  EXPECT_EQ(of_unit, 2u);
  EXPECT_EQ(IoPathVars.active_host_read_count, 2u);

  // A request that is repeated is counted once.
  at_drives->status = logical_retry;
  // With this status the completion puts the request on retry_q instead of answering the host, and
  // takes it off the count. Dispatching it again counts it again, so the numbers go 2, 1, 2, 1, 0.
  finish();
  EXPECT_EQ(of_unit, 1u);
  dispatch_logical_request(*IoPathVars.retry_q.pop_front());
  EXPECT_EQ(of_unit, 2u);
  finish();
  logical_request_complete(first);
  EXPECT_EQ(of_unit, 0u);
  EXPECT_EQ(IoPathVars.active_host_read_count, 0u);

  // Whoever made a request without a host command takes it off the count once, however often it is
  // repeated.
  lreq_struct* internal = lreq_alloc();
  internal->request_type = req_unit;
  internal->lreq_flags = lreq_counts_as_host;
  internal->unit = unit_number;
  internal->command = 0x20;
  internal->block_count = 1;
  internal->retry_count = 1;
  dispatch_logical_request(*internal);
  internal->status = logical_retry;
  finish();
  dispatch_logical_request(*IoPathVars.retry_q.pop_front());
  // Two dispatches of the same request, yet the count is 1.
  EXPECT_EQ(of_unit, 1u);
  finish();
}

TEST_F(UnitIoTest, TheFirstWriteIsNoted) {
  IoPathVars.fua_write_through = 1;
  unit.surface.waiting_for_first_write = 1;
  EXPECT_EQ(write(7), bytes{});
  EXPECT_EQ(at_drives->command, 0x30) << "the drives know no other write";
  EXPECT_EQ(unit.surface.resets, 1u);
  EXPECT_EQ(unit.surface.waiting_for_first_write, 0);
  // The change to the unit has to outlast a restart, so the first write also asks for the
  // configuration to be saved.
  EXPECT_EQ(ris_save_pending, 1);
  finish();
}

TEST_F(UnitIoTest, ARetriedWriteToTheMediaStaysOne) {
  IoPathVars.fua_write_through = 1;
  write(7);
  lreq_struct* const request = at_drives;
  request->mark_retry();
  finish();
  // The retry is refused, and so stops where the cache would have been offered it.
  unit.unit_flags = unit_write_protected;
  process_deferred_work();
  // On the way to the drives the command had become 0x30, as the test before shows. The repetition
  // must begin with 0x31 again, or the cache would take it for an ordinary write.
  EXPECT_EQ(request->command, 0x31);
}

TEST_F(UnitIoTest, AManagementCommandToAUnitNeverRunsThePassThrough) {
  EXPECT_EQ(run({0x26, 0, 0, 0, 0, 0, 0x90}), sense(5, 0x20));
  EXPECT_THAT(text(), HasSubstr("Invalid BMIC command"));
}

TEST_F(UnitIoTest, UnitAttentionIsToldOnceToHostsThatHandleIt) {
  const bytes inquiry = {0x12};
  // The attention is pending from here on, but the host has not yet said that it handles such
  // reports, so the read is served as usual.
  set_unit_attention(unit_number, attention_reset | attention_unit_changed);
  EXPECT_EQ(read(0, 1), bytes{});
  finish();

  cfg_table->driver_support |= 1;
  ciss_setup_cfg_table();
  // An inquiry is answered without reporting the attention or using it up; the read after it is
  // the one that is told.
  EXPECT_EQ(run(inquiry), bytes{}) << "passes by";
  bytes told = sense(6, 0x29, 3);
  // This byte holds the attentions reported, which the helper sense leaves open.
  told[3] = 6;
  EXPECT_EQ(read(0, 1), told);
  EXPECT_EQ(read(0, 1), bytes{});
  finish();
  EXPECT_EQ(IoPathVars.PendingUA_Actions, 0u);

  const bytes ask_for_caching_page = {0x1A, 8, 8};
  // Asking for the caching page is what makes this host one that knows it. The cache setting
  // changes only after that.
  EXPECT_EQ(run(ask_for_caching_page), bytes{});
  drive_params[0].write_cache_status |= write_cache_is_enabled;
  // The first round finds the changed cache setting and reports it; the second finds nothing new
  // and must stay silent.
  for (const bytes& answer : {sense(6, 0x2A, 1), bytes{}}) {
    scsi_tell_of_caching_changes();
    told = answer;
    if (!told.empty()) told[3] = attention_mode_page_changed;
    EXPECT_EQ(run({0x00}), told) << "only hosts that know the page are told, and once";
  }

  sent& to_no_unit = make({0x00});
  to_no_unit.list->lun[0] = 64;
  to_no_unit.list->lun[3] = 0x40;
  // Refused during acceptance with "not ready", unlike a read to the same number, which gets as
  // far as the dispatch.
  EXPECT_FALSE(accept(to_no_unit));
  EXPECT_EQ(to_no_unit.sense_data(), sense(2, 4));
}

}  // namespace
