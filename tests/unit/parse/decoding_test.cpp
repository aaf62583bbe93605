// How host commands become logical requests: addresses, CDBs, scatter-gather lists.
#include <cstring>

#include "host/driver/command.h"
#include "src/parse/command_handler.h"
#include "src/resource/memory.h"
#include "src/tasks/intake/unit_cdb.h"
#include "src/tasks/io_path.h"
#include "tests/unit/parse/host_path_fixture.h"

using testing::HasSubstr;

namespace {

TEST(UnitCdbTest, GivesCommandBlockAndCount) {
  struct row {
    uint8_t cdb[16];
    uint8_t command;
    uint64_t block;
    uint32_t count;
  };
  // Reads become 0x20, writes 0x30, or 0x31 when byte 1 has 0x08 set, and the rest 0x90. In the
  // 6-byte form byte 1 counts with its low five bits, so 0xFF gives block 0x1F0203, and a count of
  // 0 means 256. In the 10-byte form 0 stays 0. The 12-byte write ignores the 0x08 bit. The 0x2F,
  // 0xAF and 0x8F rows keep block and count even though their command is 0x90.
  const row rows[] = {
      {{0x08, 0xFF, 0x02, 0x03, 5}, 0x20, 0x1F0203, 5},
      {{0x0A, 0, 0, 1, 0}, 0x30, 1, 256},
      {{0x28, 0, 1, 2, 3, 4, 0, 5, 6}, 0x20, 0x01020304, 0x0506},
      {{0x28, 0, 1, 2, 3, 4, 9, 0, 0}, 0x20, 0x01020304, 0},
      {{0x2A, 0x08, 1, 2, 3, 4, 0, 5, 6}, 0x31, 0x01020304, 0x0506},
      {{0x2F, 0, 1, 2, 3, 4, 0, 5, 6}, 0x90, 0x01020304, 0x0506},
      {{0xA8, 0, 1, 2, 3, 4, 5, 6, 7, 8}, 0x20, 0x01020304, 0x05060708},
      {{0xAA, 0x08, 1, 2, 3, 4, 5, 6, 7, 8}, 0x30, 0x01020304, 0x05060708},
      {{0xAF, 0, 1, 2, 3, 4, 5, 6, 7, 8}, 0x90, 0x01020304, 0x05060708},
      {{0x88, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, 0x20, 0x0102030405060708, 0x090A0B0C},
      {{0x8A, 0x08, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, 0x31, 0x0102030405060708, 0x090A0B0C},
      {{0x8F, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, 0x90, 0x0102030405060708, 0x090A0B0C},
      {{0x12, 0, 1, 2, 3, 4}, 0x90, 0, 0},
      {{0xFF, 0, 1, 2, 3, 4}, 0x90, 0, 0},
  };
  IoPathVars.fua_write_through = 1;
  for (const row& expected : rows) {
    const unit_cdb found = decode_unit_cdb(expected.cdb);
    SCOPED_TRACE(testing::PrintToString(expected.cdb));
    EXPECT_EQ(found.command, expected.command);
    EXPECT_EQ(found.block, expected.block);
    EXPECT_EQ(found.block_count, expected.count);
  }
  // With the option off, the same bit that gave 0x31 above leaves a plain 0x30.
  IoPathVars.fua_write_through = 0;
  EXPECT_EQ(decode_unit_cdb({0x2A, 0x08}).command, 0x30);
}

class DecodingTest : public HostPathTest {};

TEST_F(DecodingTest, AddressAndTypeChooseTheKindOfRequest) {
  struct row {
    const char* title;
    bytes lun;
    uint8_t type;
    bytes cdb;
    uint8_t unit;
    uint8_t command;
    uint32_t request_type;
    uint64_t block;
    uint32_t count;
  };
  // Byte 3 of 0x40 addresses the unit in byte 0; where no unit is named, 64 stands in its place. A
  // short management CDB names its unit in byte 1, and a read sent that way is typed like one sent
  // to the unit. Long ones take the block from bytes 4 to 7 and the count from bytes 10 and 11, so
  // the nines must not show up. A long command the controller doesn't know becomes 0xFF, and a
  // message ignores the unit in its address.
  const row rows[] = {
      {"unit", {7, 0, 0, 0x40}, 0, {0}, 7, 0x90, 0x2000003, 0, 0},
      {"unit, management",
       {7, 0, 0, 0x40},
       0,
       {0xC0, 0xC8, 9, 9, 0, 0, 1, 2, 0, 0, 3, 4},
       7,
       0xC8,
       3,
       0x102,
       0x304},
      {"controller", {}, 0, {0x12}, 64, 0x90, 0x1000003, 0, 0},
      {"controller, management",
       {},
       0,
       {0x26, 130, 1, 2, 3, 4, 0x11, 5, 6},
       130,
       0x11,
       3,
       0x1020304,
       0x506},
      {"controller, read of a unit",
       {},
       0,
       {0x26, 5, 0, 0, 0, 4, 0x20, 0, 0},
       5,
       0x20,
       0x2000003,
       4,
       0},
      {"controller, events", {}, 0, {0x26, 64, 0, 0, 0, 9, 0xD0}, 64, 0xD0, 3, 9, 0},
      {"controller, long events",
       {},
       0,
       {0xC1, 0xD1, 9, 9, 0, 0, 1, 2, 0, 0, 3, 4},
       64,
       0xD1,
       3,
       0x102,
       0x304},
      {"controller, other long", {}, 0, {0xC0, 0x11}, 64, 0xFF, 3, 0, 0},
      {"device", {0, 0, 1, 0}, 0, {0x12}, 64, 0x91, 0x10000003, 0, 0},
      {"peripheral", {0, 0, 0, 0, 0, 0, 3, 1}, 0, {0x12}, 64, 0x90, 0x40000003, 0, 0},
      {"message", {7, 0, 0, 0x40}, 1, {1, 4}, 64, 0x96, 0x20000003, 0, 0},
  };
  for (const row& expected : rows) {
    SCOPED_TRACE(expected.title);
    sent& command = make(expected.cdb);
    std::copy(expected.lun.begin(), expected.lun.end(), command.list->lun);
    command.list->type = expected.type;
    lreq_struct* request = accept(command);
    ASSERT_TRUE(request);
    EXPECT_EQ(request->unit, expected.unit);
    EXPECT_EQ(request->command, expected.command);
    EXPECT_EQ(request->request_type, expected.request_type);
    EXPECT_EQ(request->block, expected.block);
    EXPECT_EQ(request->block_count, expected.count);
    lreq_free(request);
  }
}

// The attribute 6 reaches q_type only if connectors_all_hba is set; otherwise the request gets 4,
// as it does for attribute 1. The reply queue is taken over in either case.
TEST_F(DecodingTest, TheTaskAttributeCountsWhenTheHostOwnsAllDrives) {
  struct row {
    uint8_t all_hba, attribute, queue;
  };
  for (const row& expected : {row{0, 6, 4}, row{1, 6, 6}, row{1, 1, 4}}) {
    IoPathVars.connectors_all_hba = expected.all_hba;
    sent& command = make({0});
    // The attribute sits above the three lowest bits of the type byte: 6 is sent as 0x30.
    command.list->type = static_cast<uint8_t>(expected.attribute << 3);
    command.list->reply_queue = 9;
    lreq_struct* request = accept(command);
    EXPECT_EQ(request->q_type, expected.queue);
    EXPECT_EQ(request->msix_vector, 9);
    lreq_free(request);
  }
}

// Handlers read one layout: unit in byte 1, block in bytes 2 to 5, command in byte 6 and count in
// bytes 7 and 8. The long form is rearranged to fit, with 64 as the unit, and its bytes 2, 3, 8, 9
// and 12 are left out.
TEST_F(DecodingTest, HandlersSeeOneCdbInBothForms) {
  lreq_struct* short_form = accept(make({0x26, 3, 1, 2, 3, 4, 0x15, 5, 6, 7}));
  lreq_struct* long_form = accept(make({0xC0, 0xD0, 9, 9, 1, 2, 3, 4, 9, 9, 5, 6, 7}));
  EXPECT_THAT(management_cdb_of(*short_form).byte,
              testing::ElementsAre(0x26, 3, 1, 2, 3, 4, 0x15, 5, 6, 7, 0, 0, 0, 0, 0, 0));
  // The drive number has its low byte in byte 2 and its high byte in byte 9: 1 and 7 make 0x701.
  EXPECT_EQ(management_cdb_of(*short_form).drive(), 0x701);
  EXPECT_THAT(management_cdb_of(*long_form).byte,
              testing::ElementsAre(0xC0, 64, 1, 2, 3, 4, 0xD0, 5, 6, 0, 0, 0, 0, 0, 0, 0));
  lreq_free(short_form);
  lreq_free(long_form);
}

class HostListTest : public HostPathTest {
 protected:
  // Elements of 1 to n bytes: a list tells by its lengths where each came from.
  static std::vector<scatter_gather_element> elements(uint32_t first, uint32_t count) {
    std::vector<scatter_gather_element> list;
    for (uint32_t i = 0; i < count; i++) list.push_back({0x1000, first + i, 7});
    return list;
  }
  // The total given to the host's command matches the list, so tests that use this can go wrong
  // only in the lengths.
  static void set_lengths(sent& command, const std::vector<uint32_t>& lengths) {
    std::vector<scatter_gather_element> list;
    for (uint32_t length : lengths) list.push_back({0x1000, length, 0});
    set_elements(command, list, static_cast<uint16_t>(list.size()));
  }
  // An element that points to a copy of the segment.
  scatter_gather_element chain(const std::vector<scatter_gather_element>& segment) {
    const host::buffer& copy = segments_.emplace_back(segment.size() * sizeof segment[0]);
    std::memcpy(copy.data(), segment.data(), copy.size());
    return {copy.bus_address(), static_cast<uint32_t>(copy.size()), sg_chain};
  }
  // The elements were made with extension 7, so a last extension of 0 shows that the reader itself
  // marked the end of the list. The count must be at least 1, as the last element is looked at.
  static bool holds_lengths_from_1_to(const lreq_struct& request, uint32_t count) {
    if (request.transfer.sg_count != count) return false;
    for (uint32_t i = 0; i < count; i++) {
      if (request.transfer.sg[i].length != i + 1) return false;
    }
    return request.transfer.sg[count - 1].extension == 0;
  }

  // The address that the next small allocation would get. If a list stays allocated, the address
  // changes; it is meant for comparison only, since the block is already free again.
  static const void* first_free_memory() {
    void* block = __mem_alloc(LPRAM, false, 1);
    __mem_free(LPRAM, block);
    return block;
  }

 private:
  // Chain elements carry only bus addresses, so this memory must stay in place until the request
  // has read its list, even while the vector grows.
  std::vector<host::buffer> segments_;
};

TEST_F(HostListTest, ChainsBecomeOneList) {
  struct row {
    uint32_t own;                    // elements before the first chain element
    std::vector<uint32_t> segments;  // each but the last ends in a chain element of its own
    bool in_place;
  };
  // Up to 64 plain elements are gathered in the command's own list, since chain elements give up
  // their places: 62 + 1 + 1 still fits, 63 + 2 needs memory. The row with 480 is the longest list
  // accepted: 63 + 480 elements and one chain element make 544, and 545 is refused in
  // BrokenListsAreRefused.
  const row rows[] = {{5, {}, true},      {64, {}, true},     {65, {}, false},
                      {63, {1}, true},    {5, {59}, true},    {63, {2}, false},
                      {62, {1, 1}, true}, {63, {480}, false}, {63, {100, 50, 7}, false},
                      {254, {100}, false}};
  for (const row& expected : rows) {
    SCOPED_TRACE(testing::PrintToString(expected.segments));
    std::vector<std::vector<scatter_gather_element>> lists = {elements(1, expected.own)};
    uint32_t plain = expected.own;
    for (uint32_t length : expected.segments) {
      lists.push_back(elements(plain + 1, length));
      plain += length;
    }
    // Built from the end, because chain() copies its segment: each segment must have its own chain
    // element before it is copied.
    for (size_t i = lists.size() - 1; i > 0; i--) lists[i - 1].push_back(chain(lists[i]));
    sent& command = make({0});
    // The total counts chain elements too: 62 + 1 + 1 plain elements with two chain elements give
    // 66.
    set_elements(command, lists[0], static_cast<uint16_t>(plain + lists.size() - 1));

    lreq_struct* request = accept(command);
    ASSERT_TRUE(request);
    EXPECT_TRUE(holds_lengths_from_1_to(*request, plain));
    EXPECT_EQ(request->transfer.sg == command.list->sg, expected.in_place);
    lreq_free(request);
  }
}

TEST_F(HostListTest, WhenMemoryIsShortOneLongListAtATimeIsServed) {
  const host::buffer shared(max_host_elements * sizeof(scatter_gather_element));
  host_sg_buffer = {.list = shared.data()};
  lreq_struct* requests[2];
  // With 65 elements the list doesn't fit into the command, and the first try for memory fails.
  // The first request then takes the shared buffer. The second finds it in use and must end up
  // with memory of its own, not overwrite the first one's list.
  for (lreq_struct*& request : requests) {
    sent& command = make({0});
    set_elements(command, elements(1, 65), 65);
    machine.fail_creations("memory", 1);
    request = accept(command);
    EXPECT_TRUE(holds_lengths_from_1_to(*request, 65));
    EXPECT_EQ(request->transfer.sg == host_sg_buffer.list, request == requests[0]);
  }
  for (lreq_struct* request : requests) lreq_free(request);
  EXPECT_EQ(host_sg_buffer.users, 0u);
  // The shared memory goes away with this test, so the global must not keep pointing to it.
  host_sg_buffer = {};
}

TEST_F(HostListTest, BrokenListsAreRefused) {
  auto ends_in_chain = elements(1, 4);
  ends_in_chain.push_back(chain(elements(1, 10)));
  auto empty_chain = ends_in_chain;
  empty_chain.back().length = 15;
  struct row {
    std::vector<scatter_gather_element> list;
    uint16_t total;
    uint16_t code;
    const char* text;
  };
  // The good total for ends_in_chain is 15: 4 elements, the chain element and 10 more. With 14 the
  // chain holds too many, and with 16 another chain element is expected after the last. An element
  // takes 16 bytes, so a chain of 15 bytes holds none. Totals below the list's own count, or above
  // 544, are refused before any chain is followed.
  const row rows[] = {
      {elements(1, 5), 4, 0x0202, "Invalid SG total"},
      {{}, 1, 0x0202, "Invalid SG total"},
      {elements(1, 5), 545, 0x0202, "Invalid SG total"},
      {elements(1, 5), 100, 0x3400, "Missing SG chain ptr"},
      {empty_chain, 15, 0x3400, "Missing SG chain ptr"},
      {ends_in_chain, 14, 0x3400, "SG chain exceeds sg_total"},
      {ends_in_chain, 16, 0x3400, "Missing SG chain ptr"},
  };
  for (const row& expected : rows) {
    text();
    sent& command = make({0});
    set_elements(command, expected.list, expected.total);
    // Taken before the command is accepted, so that a list given up halfway and not freed would
    // show as another address afterwards.
    const void* memory = first_free_memory();
    EXPECT_FALSE(accept(command));
    EXPECT_EQ(first_free_memory(), memory) << "the list wasn't freed";
    EXPECT_EQ(command.answer().command_status, command_invalid);
    EXPECT_EQ(command.answer().more_code, expected.code);
    EXPECT_THAT(text(), HasSubstr(std::string("ALERT: BAD Command: ") + expected.text + " (CL="));
  }
}

TEST_F(HostListTest, UnitReadsNeedMemoryForTheirBlocks) {
  struct row {
    std::vector<uint32_t> lengths;
    const char* fault;  // null: valid
  };
  // The command reads 2 blocks, 1024 bytes. One byte less is refused, while more memory than
  // needed is accepted. Elements of length zero pass at either end of the list but not between
  // others.
  const row rows[] = {{{}, "SGL size inconsistent with CDB blocks"},
                      {{1023}, "SGL size inconsistent with CDB blocks"},
                      {{1024}, nullptr},
                      {{4096}, nullptr},
                      {{0, 512, 512, 0}, nullptr},
                      {{512, 0, 512}, "Unexpected zero-length SG"}};
  for (const row& expected : rows) {
    SCOPED_TRACE(testing::PrintToString(expected.lengths));
    sent& command = make({0x28, 0, 0, 0, 0, 0, 0, 0, 2, 0});
    set_lengths(command, expected.lengths);
    command.list->lun[3] = 0x40;
    text();
    lreq_struct* request = accept(command);
    EXPECT_EQ(request == nullptr, expected.fault != nullptr);
    // An accepted row searches for the empty string, which is found in any text, so the log is
    // checked only for refusals.
    EXPECT_THAT(text(), HasSubstr(request ? "" : expected.fault));
    lreq_free(request);
  }
}

TEST_F(HostListTest, StrictValidationIsAnOption) {
  const bytes read_block = {0x28, 0, 0, 0, 0, 0, 0, 0, 1, 0};
  struct row {
    bytes cdb;
    bool to_unit;
    std::vector<uint32_t> lengths;
    const char* fault;  // null: valid
  };
  // Each row is run without and with strict validation, and the fault named here applies only to
  // the strict run. Strict means that memory must match the blocks exactly, so 1024 bytes for one
  // block are too many, and that a trailing element of zero is refused. A management command
  // without data is refused for 0x11 but not for 0x93 or 0xD1.
  const row rows[] = {
      {read_block, true, {512}, nullptr},
      {read_block, true, {512, 0}, "Unexpected zero-length SG"},
      {read_block, true, {1024}, "SGL size inconsistent with CDB blocks"},
      {{0x26, 0, 0, 0, 0, 0, 0x11}, false, {}, "transfer size is 0"},
      {{0x26, 0, 0, 0, 0, 0, 0x93}, false, {}, nullptr},
      {{0x27, 0, 0, 0, 0, 0, 0xD1}, false, {}, nullptr},
      {{0x12}, false, {}, nullptr},
  };
  for (uint32_t strict : {0, 1}) {
    IoPathVars.validate_command_list = strict;
    for (const row& expected : rows) {
      SCOPED_TRACE(testing::PrintToString(expected.cdb));
      sent& command = make(expected.cdb);
      set_lengths(command, expected.lengths);
      if (expected.to_unit) command.list->lun[3] = 0x40;
      text();
      lreq_struct* request = accept(command);
      EXPECT_EQ(request == nullptr, strict && expected.fault);
      EXPECT_THAT(text(), HasSubstr(request ? "" : expected.fault));
      lreq_free(request);
    }
  }
}

}  // namespace
