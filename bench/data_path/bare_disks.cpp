// The reference: the least that a driver can do. Its interrupt refills every slot that has ended.
#include <algorithm>
#include <bit>
#include <deque>

#include "bench/data_path/rig.h"
#include "tests/support/ahci_driver.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

class bare_disk {
 public:
  bare_disk(Server& server, unsigned number, const load& work)
      : work_(work),
        blocks_(work, server.drive(number).blocks(), number + 1),
        data_(size_t{work.in_flight} * work.bytes),
        driver_(*server.ahci().front(), number) {}

  void start() {
    driver_.start();
    // The lowest `in_flight` bits: 8 gives 0xff, 32 gives all slots. The number must be from 1 to
    // 32, since a shift by 32 is undefined.
    issue(~0u >> (32 - work_.in_flight));
  }

  void serve_interrupt(meter& measured) {
    // Cleared before PxSACT is read: a command that ends after the read then raises the status
    // anew. The other way round, its interrupt would be lost.
    driver_.write(ahci::PxIS, ~0u);
    // With 0b1111 busy and 0b1010 still active, slots 0 and 2 have ended.
    const uint32_t ended = busy_ & ~driver_.read(ahci::PxSACT);
    busy_ &= ~ended;
    for (int i = 0; i < std::popcount(ended); i++) measured.count();
    if (ended && !measured.finished()) issue(ended);
  }

  bool idle() const { return busy_ == 0; }

 private:
  void issue(uint32_t slots) {
    const uint8_t opcode = work_.way == direction::write ? ata_write_queued : ata_read_queued;
    for (uint32_t left = slots; left; left &= left - 1) {
      const unsigned slot = std::countr_zero(left);
      driver_.prepare(slot, queued_fis(opcode, slot, blocks_.next(slot), work_.blocks()),
                      data_.data() + slot * work_.bytes, work_.bytes);
    }
    // Marked before the issue, so that an interrupt that comes at once finds its slots here.
    busy_ |= slots;
    driver_.issue_queued(slots);
  }

  const load work_;
  block_chooser blocks_;
  buffer data_;
  ahci_driver driver_;
  std::atomic<uint32_t> busy_ = 0;
};

}  // namespace

void run_bare(const setup& chosen, const load& work, meter& measured) {
  Server server(server_for(chosen));
  ahci_controller& controller = *server.ahci().front();
  auto* const registers = static_cast<char*>(controller.registers());
  // A bare_disk can't be moved because of its atomic, and a deque grows without moving its
  // elements.
  std::deque<bare_disk> disks;
  for (unsigned i = 0; i < chosen.drives; i++) disks.emplace_back(server, i, work);

  controller.on_interrupt = [&] {
    const uint32_t ports = register_read32(registers + ahci::IS);
    for (uint32_t left = ports; left; left &= left - 1)
      disks[std::countr_zero(left)].serve_interrupt(measured);
    register_write32(registers + ahci::IS, ports);
    return true;
  };
  for (bare_disk& disk : disks) disk.start();
  // Interrupts come on last, so the handler can't refill slots while start() is still issuing
  // them.
  register_write32(registers + ahci::GHC, ahci::GHC_AE | ahci::GHC_IE);

  // After the last count nothing is refilled, and the slots drain until each disk is idle.
  while (!measured.finished() || !std::ranges::all_of(disks, &bare_disk::idle)) {
    if (const std::string text = controller.complaints(); !text.empty()) give_up(text);
    sleep_for(10ms);
  }
  controller.reset();
}
