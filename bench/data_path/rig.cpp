/*
 * Builds a server whose RAID units count as already in use, and keeps a fixed number of commands
 * going against them. The constructor starts a controller, creates the units, stops and destroys
 * it, edits the copies stored on the drives, and starts a new controller on them. In run()
 * completions only put buffer numbers into a shared list; the calling thread takes them out and
 * submits the next command with the same buffer. Failures are fatal: they end in give_up() and
 * aren't returned to the caller.
 */
#include "bench/data_path/rig.h"

#include <mutex>
#include <numeric>

#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t GB = 1'000'000'000;
constexpr unsigned ports_of_a_controller = 8;
constexpr uint64_t blocks_of_a_shared_unit = 1 << 25;  // where the drives carry several

// The buffers whose commands have ended. A completion runs inside the stack and may not submit.
class ended_commands {
 public:
  // The lock ends before the notification, because the waiter's test takes guard_ itself and could
  // otherwise wake only to wait for it.
  void add(unsigned buffer) {
    {
      const std::lock_guard hold(guard_);
      buffers_.push_back(buffer);
    }
    changed_.notify_all();
  }

  // Blocks until there is at least one buffer, then takes all of them with a swap, so add() is
  // held up only briefly. A test that fails has swapped two empty vectors and can be repeated.
  std::vector<unsigned> take_some() {
    std::vector<unsigned> taken;
    const auto any = [&] {
      const std::lock_guard hold(guard_);
      taken.swap(buffers_);
      return !taken.empty();
    };
    if (!wait_until(changed_, any, 1min)) give_up("no command has ended for a minute");
    return taken;
  }

 private:
  std::mutex guard_;
  std::vector<unsigned> buffers_;
  host::signal changed_;
};

}  // namespace

server_options server_for(const setup& chosen) {
  const bool solid_state = chosen.kind == medium::solid_state;
  server_options options = {
      .machine = {.clock = chosen.clock, .seed = chosen.seed, .time_of_a_call = 10ns}};
  // Up to 8 drives keep the default controllers. From the ninth on a second controller is needed,
  // which brings 6 more ports.
  if (chosen.drives > ports_of_a_controller) {
    options.ahci = {{.board_id = board_8_6_split_a}, {.board_id = board_8_6_split_b, .ports = 6}};
  }
  options.disks.assign(chosen.drives, {.size = solid_state ? 960 * GB : 2000 * GB,
                                       .solid_state = solid_state,
                                       .takes_real_time = chosen.clock == clock_kind::simulated});
  return options;
}

rig::rig(const setup& chosen) : setup_(chosen), server_(server_for(chosen)) {
  start();
  create_units();
  // The stored copies may only be edited while no controller runs on them, so the first one is
  // stopped and destroyed before declare_units_used(), and start() then makes a new one.
  if (!controller_->stop()) give_up("the controller didn't stop");
  controller_.reset();
  declare_units_used();
  start();
}

void rig::start() {
  if (!controller_.emplace(server_).start()) give_up("the controller didn't start");
}

void rig::create_units() {
  unit_layout layout = {.level = setup_.level,
                        .members = drive_set(setup_.drives),
                        .blocks = setup_.units > 1 ? blocks_of_a_shared_unit : 0,
                        .cached = setup_.cached};
  std::iota(layout.members.begin(), layout.members.end(), 0);
  for (uint8_t number = 0; number < setup_.units; number++) {
    // Units share the same drives, one behind the other: unit 2 begins at block 2 * 33,554,432 =
    // 67,108,864.
    layout.first_block = number * blocks_of_a_shared_unit;
    const reply answer = unit(number).create(layout);
    if (!answer.good()) give_up("a unit was refused: " + answer.text());
  }
}

// Initialising terabytes would take hours, and the parity of blank disks is right as it is.
void rig::declare_units_used() {
  for (unsigned drive = 0; drive < setup_.drives; drive++) {
    patch_copies(server_.drive(drive), [this](StoredCopy& copy) {
      for (unsigned number = 0; number < setup_.units; number++) {
        mark_parity_initialised(copy, number);
        copy.set(unwritten_zones_at(number), 2, 0);
      }
    });
  }
}

void rig::run(const load& work, meter& measured) {
  // The range comes from unit 0 but serves for all units, since create_units() gives them the same
  // layout apart from the first block.
  block_chooser blocks(work, unit().layout().value().blocks, 1);
  std::vector<buffer> buffers;
  // Shared: the last completion may still be in add() when this function returns.
  const auto ended = std::make_shared<ended_commands>();
  unsigned submitted = 0;
  const auto submit = [&](unsigned index) {
    // Without a chosen unit the commands go round: with 3 units, the first five go to 0, 1, 2, 0
    // and 1.
    const Unit target = unit(work.unit.value_or(submitted % setup_.units));
    submitted++;
    const uint64_t first = blocks.next(index);
    controller_->submit(work.way == direction::write ? target.write_command(first, buffers[index])
                                                     : target.read_command(first, buffers[index]),
                        [ended, index](const reply& answer) {
                          if (!answer.good()) give_up("a command failed: " + answer.text());
                          ended->add(index);
                        });
  };

  for (unsigned index = 0; index < work.in_flight; index++) {
    buffers.emplace_back(work.bytes);
    submit(index);
  }
  // Once the meter has finished nothing more is submitted, but the loop goes on until every
  // command is answered, as they use the local buffers. With 8 in flight and a finish at the
  // 1000th answer, 1007 were submitted and 7 are still awaited.
  for (unsigned answered = 0; answered < submitted;) {
    for (const unsigned index : ended->take_some()) {
      answered++;
      measured.count();
      if (!measured.finished()) submit(index);
    }
  }
  if (const std::string text = controller_->complaints(); !text.empty()) give_up(text);
}

void rig::wait_for(unit_state state) {
  if (!unit().wait_for(state))
    give_up("the unit is " + name_of(unit().state()) + ", not " + name_of(state));
}

void rig::turn_bypass_off() {
  // Success shows only in the text of the reply, which must contain "to off".
  if (controller_->cli("swraid bypass disable").find("to off") == std::string::npos)
    give_up("the bypass wasn't turned off");
}

// Needs a redundant unit 0 with at least two drives. The data goes straight to drive 0, past the
// controller, and drive 1 is then replaced, so its rebuild has something other than zeros to
// write.
disk& rig::begin_rebuild() {
  // A rebuild doesn't write what the new disk holds already, so it mustn't find only zeros.
  const std::vector<uint8_t> data(MiB, 0xA5);
  for (uint64_t at = 0; at < 512 * MiB; at += MiB)
    server_.drive(0).overwrite(block{at / unit_block_size}, data);
  disk& fresh = server_.drive(1);
  fresh.replace();
  wait_for(unit_state::rebuilding);
  return fresh;
}

double bytes_written_a_second(disk& disk, nanoseconds stretch) {
  // The result is dropped: this call only makes the trace below begin with the stretch.
  disk.trace();
  sleep_for(stretch);
  double bytes = 0;
  for (const received_command& each : disk.trace())
    if (each.opcode == ata_write_queued) bytes += each.count * unit_block_size;
  return bytes / std::chrono::duration<double>(stretch).count();
}
