// Disks whose stored configuration lies. They come from another server, where they have had units.
// Since then some fields of their copies have got other values, and the checksums are right.
// Whatever such disks say, the server that gets them goes on, and serves its own units.
#include "tests/system/fixtures/module_board.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/dice.h"
#include "tests/system/storm/image_fields.h"
#include "tests/system/storm/tally.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t data_blocks = 1024;  // of each disk
const drive_set our_disks = {0, 1};
const drive_set strange_disks = {2, 3, 4, 5};
const server_options small_server = server_with_disks(6, data_blocks);

// Their sizes tell them from all others, and their contents, too.
const unit_layout our_units[] = {{.level = raid_level::raid1, .members = {0, 1}, .blocks = 392},
                                 {.members = {0}, .blocks = 264, .first_block = 512}};

// What disks keep while the power is off, and their server.
struct remains {
  std::map<unsigned, StoredCopy> copies = {};
  std::map<unsigned, std::vector<uint8_t>> data = {};
  std::vector<uint8_t> nvram = {};
};

// The lives in which the disks get their configurations.
class EarlierLives : public UnitTest {
 public:
  EarlierLives() : UnitTest(small_server) { expect_wrong_redundancy(); }

  void TestBody() override {
    begin_with(our_disks);
    for (uint8_t number = 0; number < std::size(our_units); number++) {
      create(our_units[number], number);
      write(0, our_units[number].blocks, our_units[number].blocks, number);
    }
    end_and_keep("ours", our_disks);

    server.local_nvram().overwrite(0, std::vector<uint8_t>(nvram_size));
    begin_with(strange_disks);
    unit_layout layout = {
        .level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 512};
    layout.signature = 0x777;
    create(layout);
    layout = {.members = {0, 1}, .blocks = 256, .first_block = 512, .signature = 0x777};
    create(layout, 1);
    layout.level = raid_level::raid1;
    layout.first_block = 704;
    create(layout, 2);
    layout = {.members = {0}, .blocks = 64, .first_block = 960, .signature = 0x777};
    create(layout, 3);
    layout.members = {2};
    create(layout, 4);
    for (const uint8_t number : {1, 3}) ASSERT_TRUE(unit(number).remove().good());
    end_and_keep("whole", strange_disks);

    start();
    for (const unsigned disk : strange_disks) server.drive(disk).delay(500ms);
    server.drive(strange_disks[1]).unplug();
    wait_for(unit_state::rebuilding);
    end_and_keep("in a rebuild", strange_disks);
    for (const unsigned disk : strange_disks) server.drive(disk).delay(0ms);
    start();
    for (int i = 0; i < 600 && unit().status().rebuilding; i++) sleep_for(1s);
    end_and_keep("on a spare", strange_disks);
    start();
    server.drive(strange_disks[0]).unplug();
    sleep_for(30s);
    server.drive(strange_disks[2]).unplug();
    wait_for(unit_state::failed);
    end_and_keep("failed", strange_disks);
  }

  std::map<std::string, remains> kept;

 private:
  void begin_with(const drive_set& disks) {
    for (unsigned disk = 0; disk < small_server.disks.size(); disk++) server.drive(disk).unplug();
    for (unsigned bay = 0; bay < disks.size(); bay++) {
      server.drive(disks[bay]).move_to(server.bay(bay), 0s);
    }
    start();
  }

  void end_and_keep(const std::string& name, const drive_set& disks) {
    controller.reset();
    for (const unsigned disk : disks) {
      kept[name].copies.emplace(disk, server.drive(disk));
      kept[name].data[disk] = server.drive(disk).dump({0}, data_blocks);
    }
    kept[name].nvram = server.local_nvram().read_back(0, nvram_size);
  }

  static constexpr uint32_t nvram_size = 4096;
};

const remains& remains_of(const std::string& server) {
  static const std::map<std::string, remains> all = [] {
    EarlierLives lives;
    lives.TestBody();
    return lives.kept;
  }();
  return all.at(server);
}

class Visit : public UnitTest {
 public:
  Visit(uint64_t seed, tally& counts)
      : UnitTest(server_with_disks(6, data_blocks, {}, {.machine = {.seed = seed}})),
        seed_(seed),
        dice_(seed * 7),
        counts_(counts) {
    expect_wrong_redundancy();  // the strangers' own
    server.kernel().cut_power();
    for (unsigned disk = 0; disk < small_server.disks.size(); disk++) server.drive(disk).unplug();
  }

  void TestBody() override {
    const remains& ours = remains_of("ours");
    server.local_nvram().overwrite(0, ours.nvram);
    for (const unsigned disk : our_disks) store(ours, ours.copies.at(disk), disk);
    if (dice_.one_in(6)) {  // no other board transforms units
      note("boards with a cache module");
      module_.emplace(server, module_options{.power_source = true});
    }
    dice_.one_in(8) ? prepare_old_guests() : prepare_guests();
    if (std::getenv("STORY")) tell();
    receive_guests();
    if (!HasFailure()) use_everything();
    if (!HasFailure()) part_with_guests();
    if (HasFailure()) tell();
    controller.reset();
  }

 private:
  void store(const remains& server_before, const StoredCopy& copy, unsigned disk) {
    server.drive(disk).overwrite({0}, server_before.data.at(disk));
    copy.store(server.drive(disk), copy_at::first);
    copy.store(server.drive(disk), copy_at::second);
  }

  void prepare_guests() {
    const std::string before = dice_.of({"whole", "in a rebuild", "on a spare", "failed"});
    note("disks of a server that was " + before);
    guests_ = {dice_.among(strange_disks)};
    if (dice_.one_in(3)) {
      note("all disks of a server");
      guests_ = strange_disks;
    }
    const bool have_our_signature = happens(4, "strangers with our signature");
    const bool transform = happens(module_ ? 2 : 4, "strangers in a transformation");
    const bool are_older = happens(3, "strangers without a record of the newest data");
    const bool agree = happens(2, "disks that tell the same lies");
    const uint64_t lies = dice_.of({1, 4, 12});
    const dice first = dice_;
    for (const unsigned disk : guests_) {
      if (agree) dice_ = first;
      StoredCopy copy = remains_of(before).copies.at(disk);
      if (have_our_signature) copy.set(signature_at, 4, unit_layout{}.signature);
      if (transform) queue_transformation(copy);
      if (are_older) copy.set(holders_saved_at, 4, 0);
      const std::vector<image_field>& fields = image_fields();
      for (uint64_t lie = 0; lie < lies; lie++) {  // each field has its turn
        change(copy, lie == 0 ? fields[seed_ % fields.size()] : dice_.among(fields));
      }
      claim_our_signature_ |= copy.get(signature_at, 4) == unit_layout{}.signature;
      copy.seal();
      store(remains_of(before), copy, disk);
    }
  }

  void prepare_old_guests() {
    note("disks of an old server");
    // The header, the controller's settings, disks and boxes, what the units share, and the units.
    static const std::vector<image_field> sections = {{"header", 8, 44},
                                                      {"settings", 4096, 704},
                                                      {"disks", 16384, 8192},
                                                      {"array", 24576, 4104},
                                                      {"units", 28680, 6240}};
    const uint64_t lies = dice_.between(1, 6);
    const dice first = dice_;
    for (const unsigned index : {0, 2}) {
      disk& guest = server.drive(strange_disks[index]);
      guests_.push_back(strange_disks[index]);
      dice_ = first;
      StoredCopy copy = old_copy_of_mirror(guest, index, 279);
      const size_t length = copy.bytes.size();
      copy.bytes.resize(copy_sectors * unit_block_size);  // some lies are what today's fields hold
      for (uint64_t lie = 0; lie < lies; lie++) change(copy, dice_.among(sections));
      copy.seal();
      copy.bytes.resize(length);
      copy.store(guest, copy_at::first);
      copy.store(guest, copy_at::old_second);
    }
  }

  // The first unit is to have its members in another order.
  void queue_transformation(StoredCopy& copy) {
    constexpr uint32_t queue = 94424, queue_length = 94488, old_layout = 94752;
    constexpr uint32_t old_layout_in_entry = 100, unit_length = 1776;
    std::copy_n(&copy.bytes[unit_at(0)], unit_length, &copy.bytes[old_layout]);
    const uint64_t first_two = copy.get(unit_at(0) + members_in_unit, 4);
    copy.set(unit_at(0) + members_in_unit, 4, first_two << 16 | first_two >> 16);
    copy.set(entry_at(0) + old_layout_in_entry, 1, 0);
    copy.set(queue, 1, 0);
    copy.set(queue_length, 1, 1);
  }

  // Where a field lies, in records of the dice's choice.
  uint32_t offset_of(const image_field& field) {
    uint32_t offset = field.offset;
    for (const image_field::array& each : field.arrays) {
      // Of most records only the first few are in use.
      offset += each.stride * dice_.below(dice_.one_in(4) ? each.count : std::min(each.count, 5u));
    }
    return offset;
  }

  void change(StoredCopy& copy, const image_field& field) {
    uint32_t offset = offset_of(field);
    uint32_t size = field.size;
    if (size > 8) {  // a text, or a record whose fields nobody lists
      size = 1 << dice_.below(4);
      offset += dice_.below(field.size / size) * size;
    }
    const uint64_t before = copy.get(offset, size);
    copy.set(offset, size, lie_about(field, before, size, copy));
    std::ostringstream text;
    text << "  " << field.name << " at " << offset << ": " << std::hex << before << " becomes "
         << copy.get(offset, size) << "\n";
    story_ += text.str();
  }

  uint64_t lie_about(const image_field& field, uint64_t truth, uint32_t size,
                     const StoredCopy& copy) {
    constexpr uint64_t all_ones = ~uint64_t{0};
    const image_field& other = dice_.among(image_fields());
    switch (dice_.below(7)) {
      case 0:
      case 1:  // at a limit, or one beside it
        return dice_.of<uint64_t>({0, 14, 16, 32, 64, 128, 256, 1024, 2048}) + dice_.below(3) - 1;
      case 2:
        return copy.get(offset_of(field), size);  // of another record
      case 3:
        return copy.get(offset_of(other), std::min(other.size, 8u));
      case 4:
        return truth ^ uint64_t { 1 } << dice_.below(8 * size);
      case 5:
        return truth + dice_.below(3) - 1;
      default:
        return dice_.of({all_ones, all_ones, all_ones >> 1, dice_.below(all_ones)});
    }
  }

  void receive_guests() {
    enum place { alone, beside_ours, in_our_bay };
    const place where = dice_.of({alone, beside_ours, beside_ours, in_our_bay});
    has_our_disks_ = where != alone;
    if (has_our_disks_) plug_in(our_disks);
    const bool at_start = where != in_our_bay && !dice_.one_in(4);
    if (at_start) plug_in(guests_);
    start();
    if (HasFailure()) return;
    if (where == in_our_bay) take_out_half_of_mirror();
    if (!at_start) {
      plug_in(guests_);
      sleep_for(dice_.of<nanoseconds>({5s, 90s}));
    }
    constexpr const char* places[] = {" alone", " beside our units", " in the place of our disk"};
    note((at_start ? "strangers at a start" : "strangers under power") +
         std::string(places[where]));
  }

  void take_out_half_of_mirror() {
    disk& half = server.drive(our_disks[1]);
    while (server.disk_in(next_bay_) != &half) next_bay_ = (next_bay_ + 1) % bays;
    half.unplug();
    sleep_for(dice_.of<nanoseconds>({1s, 30s}));
  }

  void plug_in(const drive_set& disks) {
    for (const unsigned disk : disks) {
      while (server.disk_in(next_bay_)) next_bay_ = static_cast<unsigned>(dice_.below(bays));
      server.drive(disk).move_to(server.bay(next_bay_), 0s);
    }
  }

  void use_everything() {
    // The configuration that is adopted may be the stranger's, but only if it could be ours.
    const bool hides_ours = has_our_disks_ && !serves_our_units();
    if (hides_ours) note("our units hidden");
    EXPECT_TRUE(!hides_ours || claim_our_signature_) << log_tail();
    for (uint8_t number = 0; number < most_units; number++) use_strange_unit(number);
    if (dice_.one_in(8)) controller->cli("ris show_structure");
    if (dice_.one_in(8)) controller->cli("show events");
    sleep_for(dice_.of<nanoseconds>({1s, 20s}));
    EXPECT_TRUE(!has_our_disks_ || hides_ours || serves_our_units()) << log_tail();
    const std::string log = controller->log();
    if (log.find("NULL RIS debug info") != log.npos) note("configurations refused");
    if (log.find("Transformation ended") != log.npos) note("transformations");
  }

  void part_with_guests() {
    if (dice_.one_in(2)) {
      controller->cut_power();
    } else {
      // One of the lies lets posted data stay in the cache until the host asks for a flush. So long
      // the FLUSH task holds a request, which the check of the pools would count as lost.
      controller->write_management(BMIC_FLUSH_CACHE, {0, 0, 0, 0});
    }
    controller.reset();
    if (HasFailure() || !has_our_disks_ || !dice_.one_in(3)) return;
    for (const unsigned disk : guests_) server.drive(disk).unplug();
    if (!server.drive(our_disks[1]).plugged()) plug_in({our_disks[1]});
    start();
    EXPECT_TRUE(serves_our_units()) << log_tail();
    controller->cut_power();
  }

  bool serves_our_units() {
    return std::ranges::all_of(our_units, [this](const unit_layout& ours) {
      for (uint8_t number = 0; number < most_units; number++) {
        const unit_layout layout = unit(number).layout().value_or(unit_layout{});
        if (layout.blocks == ours.blocks && holds(0, ours.blocks, ours.blocks, number)) return true;
      }
      return false;
    });
  }

  void use_strange_unit(uint8_t number) {
    const unit_layout layout = unit(number).layout().value_or(unit_layout{});
    if (layout.members.empty() ||
        std::ranges::count(our_units, layout.blocks, &unit_layout::blocks))
      return;
    std::vector<uint8_t> data(8 * unit_block_size);
    const uint64_t last = std::max<uint64_t>(layout.blocks, 8) - 8;
    if (unit(number).read(0, data).good()) note("units of strangers served");
    unit(number).read(last, data);
    if (dice_.one_in(2)) unit(number).write(dice_.of({uint64_t{0}, last}), data);
  }

  bool happens(uint64_t once_in, const std::string& what) {
    const bool now = dice_.one_in(once_in);
    if (now) note(what);
    return now;
  }
  void note(const std::string& what) {
    counts_[what]++;
    story_ += "  " + what + "\n";
  }
  void tell() { std::cout << "seed " << seed_ << '\n' << story_ << std::flush; }

  static constexpr unsigned bays = 8;
  const uint64_t seed_;
  dice dice_;
  tally& counts_;
  std::optional<module_board> module_;
  drive_set guests_;
  bool claim_our_signature_ = false;
  bool has_our_disks_ = false;
  unsigned next_bay_ = 0;  // for the next disk, if it is free
  std::string story_;
};

TEST(StrangeDisks, CostTheServerNothing) {
  remains_of("ours");  // first of all, since there is one machine at a time
  run_seeds(
      8,
      {"all disks of a server", "boards with a cache module", "configurations refused",
       "disks of a server that was failed", "disks of a server that was in a rebuild",
       "disks of a server that was on a spare", "disks of a server that was whole",
       "disks of an old server", "disks that tell the same lies", "strangers at a start alone",
       "strangers at a start beside our units", "strangers in a transformation",
       "strangers under power alone", "strangers under power beside our units",
       "strangers under power in the place of our disk", "strangers with our signature",
       "strangers without a record of the newest data", "units of strangers served"},
      [](uint64_t seed, tally& counts) { Visit(seed, counts).TestBody(); });
}

}  // namespace
