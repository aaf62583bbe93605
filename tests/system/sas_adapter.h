// A SAS host adapter, which the server otherwise lacks. It stands in for chip and driver at once:
// it fills an adapter's operations itself and answers SCSI and SMP for the devices behind it.
//
//   sas_adapter::link& box = sas.plug(expander, nullptr, 4);  // on phy 4 of the controller
//   sas.plug(disk, &box, 5);                                  // on phy 5 of the expander
//
// For the simulated clock only: nothing here has a lock.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/driver/controller.h"

struct PAL_DEVICE_DESCRIPTOR;
struct PALPhyReq;

using bytes = std::vector<uint8_t>;

struct sas_answer {
  bytes data = {};
  std::array<uint8_t, 3> sense = {};  // key, code and qualifier; all 0: good
};

struct link_errors {
  uint32_t invalid_dwords = 0;
  uint32_t disparity_errors = 0;
  uint32_t losses_of_sync = 0;
  uint32_t reset_problems = 0;
};

struct sas_device {
  explicit sas_device(uint64_t sas_address) : address(sas_address) {}
  virtual ~sas_device() = default;
  sas_device(const sas_device&) = default;

  virtual void describe(PAL_DEVICE_DESCRIPTOR& descriptor) const = 0;
  // `command` is a CDB or an SMP request.
  virtual sas_answer serve(const bytes& command, const bytes& data_out) = 0;

  uint64_t address;
  std::string vendor = "SIMSAS";
  std::string product;
  std::vector<bytes> received;  // every command so far
};

struct sas_disk : sas_device {
  static constexpr uint8_t write_cache = 0x04, no_read_ahead = 0x01;  // in the caching page

  using sas_device::sas_device;
  void describe(PAL_DEVICE_DESCRIPTOR& descriptor) const override;
  sas_answer serve(const bytes& cdb, const bytes& data_out) override;
  size_t count_of(uint8_t opcode) const;
  // Port n has the address `address + n`.
  bytes port_log_page() const;

  uint64_t blocks = 65536 + 16384;
  uint32_t block_size = 512;
  uint8_t phys = 2;
  bool spinning = true;
  bool spin_up_held = false;  // by its expander, until the link is reset
  // The bytes 2 and 3 of each mode page: as they are, and what may be changed.
  std::map<uint8_t, std::array<uint8_t, 2>> mode_pages = {
      {0x01, {}}, {0x08, {write_cache}}, {0x0A, {}}, {0x19, {}}, {0x1C, {}}};
  uint8_t changeable_caching = write_cache | no_read_ahead;
  link_errors errors[2];
  std::optional<bytes> false_port_log_page;
  std::map<uint64_t, bytes> medium;
  std::optional<uint64_t> unreadable_block;  // until it is written
  unsigned garbled_reads = 0;                // so many reads fail for errors on the link

 private:
  sas_answer inquiry(const bytes& cdb) const;
  sas_answer mode_sense(const bytes& cdb) const;
  sas_answer transfer(const bytes& cdb, const bytes& data_out);
};

struct sas_enclosure_processor : sas_device {
  using sas_device::sas_device;
  void describe(PAL_DEVICE_DESCRIPTOR& descriptor) const override;
  sas_answer serve(const bytes& cdb, const bytes& data_out) override;

  uint8_t phys = 1;
  bytes component_list;  // for READ BUFFER
};

// Phys 0 to 3 lead up, the others to bays 1 to 4.
struct sas_expander : sas_device {
  struct phy {
    uint8_t route = 0;
    uint8_t connector_type = 0x20;
    uint8_t connector_element = 0xFF;
    uint8_t slot = 0xFF;
    bool vacant = false;
    link_errors errors = {};
    sas_device* attached = nullptr;
    uint8_t attached_port = 0;
    unsigned link_resets = 0;
  };

  explicit sas_expander(uint64_t sas_address);
  void describe(PAL_DEVICE_DESCRIPTOR& descriptor) const override;
  sas_answer serve(const bytes& request, const bytes&) override;

  uint64_t box_id = address;
  bool long_responses = true;
  bool zoning = false;
  bool forgets_spin_up = false;  // it has one of the chips that are known for that
  std::vector<phy> phys;

 private:
  void discover(const phy& asked, bytes& response) const;
};

class sas_adapter {
 public:
  // One way to a device.
  struct link {
    sas_device* device;
    link* parent;  // null: the controller
    uint8_t parent_phy;
    uint8_t port;  // of a disk with two
    bool plugged = false;
    uint64_t stack_handle = 0;
  };

  // Between loading a controller and its start.
  explicit sas_adapter(host::Controller& controller);
  ~sas_adapter();
  sas_adapter(const sas_adapter&) = delete;

  // Before the start the scan will find it; afterwards it is reported at once.
  link& plug(sas_device& device, link* parent, uint8_t parent_phy, uint8_t port = 0);
  void pull(link& link);
  // An expander restarts, and takes no commands until it is back.
  enum class restart : uint8_t { begins, ends };
  void report_restart(const link& expander, restart stage);

 private:
  void join(PAL_ROOT* root);
  void scan();
  PAL_DEVICE_DESCRIPTOR describe(link& link);
  void report_phy(const link& link);
  void serve(PALPhyReq& request);

  static sas_adapter* current_;  // the operations have no context argument

  host::Controller& controller_;
  PAL_ROOT* adapter_ = nullptr;
  bool scanned_ = false;
  std::vector<std::unique_ptr<link>> links_;  // by their local handles
};
