/*
 * Prints records through tables that describe their fields and compares the whole listing. One
 * made-up record, cabinet, has a field for each way of showing a value, and sample() fills it so
 * that every rule has something to show and something to leave out. The later tests pick single
 * rows from the same tables by position or name, then turn to hex dumps, long numbers, long texts
 * and connector names, which share the output and the abort flag.
 */
#include "src/cli/print/field_printer.h"

#include <algorithm>
#include <cstring>

#include "src/cli/command_line.h"
#include "src/pal/device_table.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

struct fan {
  uint8_t speed;
  uint16_t alarms;
};
// For a single number the values are masks. A name with a longer text prints that text, one
// without prints the name itself, and bits without an entry are reported as an unknown flag.
constexpr bit_name alarm_names[] = {{"slow", 0x0001, "Fan is slow"}, {"stopped", 0x0010}};

struct supply {
  uint32_t watts;
};

struct cabinet {
  char serial_number[8];
  fan fans[3];
  cabinet* next;
  int16_t temperature;
  uint8_t drives[4];
  uint8_t slots[4];
  uint8_t ports[4];
  uint8_t order[4];
  uint8_t present[4];
  uint8_t counts[2];
  uint8_t address[3];
  uint8_t private_;
  uint32_t secret;
  supply power;
  uint16_t phys[2];
  uint8_t door;
  uint64_t blocks;
};

// Supplies the text put after the number: a nonzero door adds "open", a zero one gives null.
const char* door_name(const void* door, uint32_t, uint32_t) {
  return *static_cast<const uint8_t*>(door) ? "open" : nullptr;
}
// Prints the field all by itself, label included, so "watts" appears where "power" would. The text
// it returns must not reach the output; the expected listing lacks it.
const char* print_power(const void* power, uint32_t size, uint32_t depth) {
  cli_print_field_label(0, "watts", 1, depth);
  cli_print_number(power, size, false, false, nullptr, false);
  return "not shown";
}
// For an array the values are bit numbers counted through all elements, not masks: bit 0 of
// phys[1] is number 16. With phys[1] = 0x0003, bits 16 and 17 are set, so "phy 16" and an unknown
// bit 17 appear.
constexpr bit_name phy_names[] = {{"phy 3", 3}, {"phy 16", 16}};

}  // namespace

FIELD_TABLE(fan, FIELD(speed), FIELD(alarms).bits(alarm_names));
FIELD_TABLE(supply, FIELD(watts));
// The order of the rows matters beyond the listing: tests below take rows[0], rows[1] and rows[4]
// to be serial_number, fans and drives.
FIELD_TABLE(cabinet, FIELD(serial_number), FIELD(fans), FIELD(next), FIELD(temperature),
            FIELD(drives).drives_except(32), FIELD(slots).except(9),
            FIELD(ports).shown_as(field_display::except_index),
            FIELD(order).shown_as(field_display::drives_except_index),
            FIELD(present).shown_as(field_display::drives),
            FIELD(counts).shown_as(field_display::always), FIELD(address).as_block(),
            FIELD_AS(private_, "private"), FIELD(secret).hide(),
            FIELD(power).printed_by(print_power), FIELD(phys).bits(phy_names),
            FIELD(door).suffix(door_name), FIELD(blocks));
// A second table for the same type, used only where a row is sent through it.
COMPACT_FIELD_TABLE(compact_fan, fan, FIELD(speed), FIELD(alarms));

namespace {

cabinet sample() {
  cabinet record = {};
  memcpy(record.serial_number, "KR123456", 8);  // no terminator
  // The other two fans stay all zero, so only index 1 is listed. Of 0x8011 the masks 0x0001 and
  // 0x0010 have names and 0x8000 does not.
  record.fans[1] = {5, 0x8011};
  record.next = reinterpret_cast<cabinet*>(0x1234ABCD);
  record.temperature = -7;
  // 0x20 is 32, the value that drives leaves out. The final 1 would be shown but for its index 3,
  // which lies beyond the three drives the fixture sets.
  memcpy(record.drives, "\x20\x07\x20\x01", 4);
  // Only 9 is left out here, so the zero at index 3 is printed, and so is index 3 itself, since
  // slots are not limited by the drive count.
  memcpy(record.slots, "\x09\x07\x09\x00", 4);
  // Elements equal to their own index are left out: 0, 2 and 3 vanish and only the 7 at index 1
  // remains. The next field adds the drive limit, which also drops its index 3.
  memcpy(record.ports, "\x00\x07\x02\x03", 4);
  memcpy(record.order, "\x00\x07\x05\x05", 4);
  memcpy(record.present, "\x00\x07\x00\x05", 4);
  memcpy(record.address, "A\x01z", 3);
  record.private_ = 3;
  record.secret = 0xDEAD;
  record.power = {250};
  record.phys[1] = 0x0003;
  record.door = 1;
  record.blocks = 0x100000000;
  return record;
}

class FieldPrinterTest : public CliTest {
 protected:
  // One less than the four elements of the arrays, so that a listing limited by drives differs
  // from one limited by the array.
  FieldPrinterTest() { PALMGR.MaxDrivesOnCtlr = 3; }
};

TEST_F(FieldPrinterTest, PrintsEveryKindOfField) {
  const cabinet record = sample();
  EXPECT_EQ(
      printed([&] { cli_print_record(record); }),
      "  serial_number                    = KR123456\n"
      "  fans index 0x1 (1):\n"
      "    speed                            = 0x05       = 5       \n"
      "    alarms                           = 0x8011     = 32785   \n"
      "      Fan is slow\n"
      "      stopped\n"
      "      Unknown (flag:0x8000)\n"
      "  next                             = 000000001234ABCD\n"
      "  temperature                      = 0xFFF9     = -7      \n"
      "  drives                     [  1] = 0x07       = 7       \n"
      "  slots                      [  1] = 0x07       = 7       \n"
      "  slots                      [  3] = 0x00       = 0       \n"
      "  ports                      [  1] = 0x07       = 7       \n"
      "  order                      [  1] = 0x07       = 7       \n"
      "  order                      [  2] = 0x05       = 5       \n"
      "  present                    [  0] = 0x00       = 0       \n"
      "  present                    [  1] = 0x07       = 7       \n"
      "  present                    [  2] = 0x00       = 0       \n"
      "  counts                     [  0] = 0x00       = 0       \n"
      "  counts                     [  1] = 0x00       = 0       \n"
      "  address                          = 41 01 7A                                         A.z\n"
      "  private                          = 0x03       = 3       \n"
      "  watts                            = 0x000000FA = 250     \n"
      "  phys                       [  1] = 0x0003     = 3       \n"
      "    phy 16\n"
      "    Unknown (bit:17)\n"
      "  door                             = 0x01       = 1        open\n"
      "  blocks                           = 0x0000000100000000 = 4294967296      \n");
}

TEST_F(FieldPrinterTest, StopsWhereTheRecordEnds) {
  const cabinet record = sample();
  // The rows are in a different order from the record, and the empty one ends the list. The length
  // covers two of the four drives: the first is left out as 32, the second is printed, and the
  // third meets the end. Later rows still print if they lie inside.
  const field_desc rows[] = {field_table<cabinet>::rows[4], field_table<cabinet>::rows[0], {}};
  EXPECT_EQ(
      printed([&] { cli_print_record(&record, offsetof(cabinet, drives) + 2, rows, 0, false); }),
      "  drives                     [  1] = 0x07       = 7       \n"
      "**End of buffer**\n"
      "  serial_number                    = KR123456\n");
}

TEST_F(FieldPrinterTest, ShowsHiddenFieldsOnRequestOnly) {
  const cabinet record = sample();
  const field_desc* row = field_table<cabinet>::rows;
  while (strcmp(row->name, "secret") != 0) ++row;
  // The last argument asks for hidden fields; the same call without it prints nothing.
  EXPECT_EQ(printed([&] { cli_print_field(&record.secret, 0, row, 1, false, true); }),
            "    secret                           = 0x0000DEAD = 57005   \n");
  EXPECT_EQ(printed([&] { cli_print_field(&record.secret, 0, row, 1, false, false); }), "");
}

TEST_F(FieldPrinterTest, ReversesNumbersOfBigEndianBuffers) {
  // The bytes 10 00 are read the other way round as 0x1000 = 4096, while the flag names still
  // follow the stored 0x0010, hence "stopped". A single byte such as speed is unaffected.
  const fan received = {5, 0x0010};
  EXPECT_EQ(printed([&] { cli_print_record(received, 0, true); }),
            "  speed                            = 0x05       = 5       \n"
            "  alarms                           = 0x1000     = 4096    \n"
            "    stopped\n");
}

TEST_F(FieldPrinterTest, LeavesOutCompactRecordsThatAreAllZero) {
  // Copies the row before redirecting it, so the shared table keeps its full form. If every field
  // is zero nothing appears, not even the heading; one nonzero field brings out all of them, zero
  // alarms included.
  const field_desc row = field_desc(field_table<cabinet>::rows[1]).through(compact_fan::rows);
  const fan empty = {};
  const fan running = {1, 0};
  EXPECT_EQ(printed([&] { cli_print_field(&empty, 0, &row, 0, false, false); }), "");
  EXPECT_EQ(printed([&] { cli_print_field(&running, 2, &row, 0, false, false); }),
            "  fans index 0x2 (2):\n"
            "    speed                            = 0x01       = 1       \n"
            "    alarms                           = 0x0000     = 0       \n");
}

TEST_F(FieldPrinterTest, EndsEveryListingOnAbort) {
  const cabinet record = sample();
  cli_abort_output = 1;
  EXPECT_EQ(printed([&] {
              cli_print_record(record);
              cli_hex_dump(&record, sizeof record, 0);
              cli_print_long_text("text", 4);
            }),
            "");
  // The flag is global and would silence every test that runs after this one.
  cli_abort_output = 0;
}

TEST_F(FieldPrinterTest, ListsThePathsOfFields) {
  EXPECT_EQ(printed([] { cli_print_field_paths(field_table<fan>::rows, nullptr); }),
            "    speed\n"
            "    alarms\n");
  // The number shown is the highest index, not the count: 2 for three fans. For drives it is 3,
  // from the array of four, although the fixture allows only three drives.
  const field_desc rows[] = {field_table<cabinet>::rows[1], field_table<cabinet>::rows[4], {}};
  EXPECT_EQ(printed([&] { cli_print_field_paths(rows, nullptr); }),
            "  fans[index (max 2)].speed\n"
            "  fans[index (max 2)].alarms\n"
            "    drives[index (max 3)]\n");
}

TEST_F(FieldPrinterTest, DumpsMemory) {
  alignas(16) uint8_t bytes[21];
  for (uint8_t i = 0; i < sizeof bytes; ++i) bytes[i] = static_cast<uint8_t>('A' + i);
  // Replaces the Q at the start of the second row with a character that cannot be printed, which
  // the text column shows as a dot.
  bytes[16] = 0x7F;

  // The rows cover labels, text column and units. A based offset carries its start value above the
  // low 8 bits of the flags. Five bytes in units of 4 give 44434241 and 00000045: the last unit is
  // filled with zeros, not with the F that follows in memory.
  const struct {
    uint32_t length;
    uint64_t flags;
    const char* text;
  } cases[] = {
      {20, dump_offset,
       " 0x0000:41 42 43 44 45 46 47 48 49 4A 4B 4C 4D 4E 4F 50  ABCDEFGHIJKLMNOP\n"
       " 0x0010:7F 52 53 54                                      .RST\n"},
      {3, 0, "41 42 43                                         ABC\n"},
      {2, dump_based_offset | 0x12345 << 8,
       " 0x12345:41 42                                            AB\n"},
      {18, dump_no_text,
       "41 42 43 44 45 46 47 48 49 4A 4B 4C 4D 4E 4F 50 \n"
       "7F 52 \n"},
      {4, dump_units_of_2, "4241 4443 \n"},
      {5, dump_units_of_4, "44434241 00000045 \n"},
      {8, dump_units_of_8 | dump_no_blanks, "4847464544434241\n"},
      {18, dump_no_line_end | dump_no_blanks, "4142434445464748494A4B4C4D4E4F507F52"},
  };
  for (const auto& dump : cases)
    EXPECT_EQ(printed([&] { cli_hex_dump(bytes, dump.length, dump.flags); }), dump.text);
  EXPECT_EQ(printed([] { cli_hex_dump(nullptr, 5, 0); }), "buffer is NULL\n");
}

TEST_F(FieldPrinterTest, PrintsLongNumbersBelowTheirLabel) {
  const uint8_t bytes[17] = {};
  // 17 bytes are too long for one number, so a dump starts on a line of its own: one line feed
  // after the label and one for each of the rows of 16 and 1 bytes make three.
  const std::string text = printed([&] { cli_print_number(bytes, 17, true, false, "mW", false); });
  EXPECT_EQ(text.substr(0, 4), "\n00 ");
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 3);
}

TEST_F(FieldPrinterTest, ReplaysLongTextsWhole) {
  // Each piece starts with its own offset, so a lost or repeated part would show up. The %s must
  // come out unchanged, which fails if the text is ever used as a format, and 5000 characters far
  // exceed the 255 of one debug_printf.
  std::string text;
  while (text.size() < 5000) text += std::to_string(text.size()) + " %s\n";
  EXPECT_EQ(printed([&] { cli_print_long_text(text.data(), 5000); }), text.substr(0, 5000));
  debug_print_mute(true);
  EXPECT_EQ(printed([&] { cli_print_long_text(text.data(), 5000); }), "");
  debug_print_mute(false);
}

TEST_F(FieldPrinterTest, NamesConnectorTypes) {
  const auto name = [](uint32_t code) { return std::string(cli_fmt_connector_type(&code, 4, 0)); };
  EXPECT_EQ(name(0x00), "No Info");
  EXPECT_EQ(name(0x08), "External Connector");
  EXPECT_EQ(name(0x0F), "Vendor Specific");
  EXPECT_EQ(name(0x30), "Unknown");
  EXPECT_EQ(name(0xFF), "Invalid");
  // A field of three bytes is refused by its size, whatever its content.
  EXPECT_STREQ(cli_fmt_connector_type("abc", 3, 0), "Invalid");
}

}  // namespace
