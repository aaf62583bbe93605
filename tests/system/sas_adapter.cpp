/*
 * Plays a SAS adapter with disks, enclosure processors and expanders behind it. The constructor
 * hooks the host service that takes the stack's root; join() then adds an adapter whose callbacks
 * find this object through current_. A submitted request goes after a delay to serve(), which
 * gathers its memory, lets the device of the addressed link answer, and completes it with data,
 * sense or a selection timeout. plug() and pull() change the tree of links; links plugged before
 * the first scan are reported by scan(), later ones by an arrival event.
 */
#include "tests/system/sas_adapter.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/kernel/memory.h"
#include "src/core/byte_order.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/pal/pal_root.h"
#include "src/resource/preq.h"

using namespace std::chrono_literals;

namespace {

constexpr uint8_t six_gigabits = 0xAA;  // physical and logical
constexpr uint32_t whole_device = 0xFFFF;
const sas_answer unknown_command = {.sense = {0x05, 0x20, 0}};
const sas_answer invalid_field = {.sense = {0x05, 0x24, 0}};

// Pads with spaces or cuts to the width, so neighbouring fields stay intact: "EXPANDER" in 16
// bytes gets eight spaces.
void put_text(bytes& data, size_t at, size_t width, std::string text) {
  text.resize(width, ' ');
  std::ranges::copy(text, &data[at]);
}

bytes page_with(uint8_t code, const bytes& contents) {
  bytes page = {0, code, 0, 0};
  // The length leaves out the four bytes of the header: contents of 60 bytes give 60, not 64.
  to_bytes<be16>(&page[2], static_cast<uint16_t>(contents.size()));
  page.insert(page.end(), contents.begin(), contents.end());
  return page;
}

bytes standard_inquiry(const sas_device& device, uint8_t peripheral) {
  bytes data(96);
  data[0] = peripheral;
  data[2] = 6;
  // The length counts what follows byte 4, so 96 bytes give 91.
  data[4] = static_cast<uint8_t>(data.size() - 5);
  put_text(data, 8, 8, device.vendor);
  put_text(data, 16, 16, device.product);
  put_text(data, 32, 4, "0100");
  return data;
}

bytes serial_number_page(const sas_device& device) {
  // The serial number is made of the low 24 bits of the address, so devices need to differ there
  // to have different ones.
  const std::string serial = "SAS" + std::to_string(device.address & 0xFFFFFF);
  return page_with(0x80, {serial.begin(), serial.end()});
}

// Puts a header of 4 bytes and a block descriptor of 8 before the page. The first byte counts all
// that follows it, 35 for a page of 24 bytes, and stops at 255 for long pages.
bytes mode_data(const bytes& page) {
  bytes data(12);
  data[0] = static_cast<uint8_t>(std::min<size_t>(data.size() + page.size() - 1, 255));
  data[3] = 8;  // the length of the block descriptor
  data.insert(data.end(), page.begin(), page.end());
  return data;
}

// An 8 byte head is followed by 48 bytes for each phy, so two phys make a page of 104 bytes.
bytes phy_control_page(uint8_t phys) {
  bytes page(8 + phys * 48);
  page[0] = 0x59;
  page[1] = 0x01;
  page[7] = phys;
  for (unsigned phy = 0; phy < phys; phy++) page[8 + phy * 48 + 33] = 0xBB;
  return mode_data(page);
}

// The stack's own buffers by their virtual addresses, the host's by bus addresses.
std::vector<std::span<uint8_t>> memory_of(const physical_transfer& transfer) {
  std::vector<std::span<uint8_t>> pieces;
  for (uint32_t i = 0; i < transfer.sg_count; i++) {
    // The first elements lie in the request itself and the rest in the list behind sg_ptr, whose
    // index starts again at 0.
    const scatter_gather_element& element =
        i < preq_sg_elements ? transfer.sg[i] : transfer.sg_ptr->elements[i - preq_sg_elements];
    // An empty element ends the list even if sg_count promises more.
    if (element.length == 0) break;
    const uint64_t address = transfer.host_sg_flags
                                 ? uint64_t{element.address}
                                 : host::bus_address(reinterpret_cast<void*>(element.address));
    pieces.emplace_back(static_cast<uint8_t*>(host::device_memory(address, element.length)),
                        element.length);
  }
  return pieces;
}

void set_outcome(preq_struct& request, uint8_t driver_status, request_status error) {
  request.driver_status = driver_status;
  request.iop_error = error;
  // The drive's status is a check condition just when there is sense to look at; other errors come
  // from the transport and leave it good.
  request.iop_scsi_status = error == SMGR_ERR_COMPLETION ? scsi_check_condition : scsi_good;
  request.iop_residual = 0;
}

void set_sense(preq_struct& request, const std::array<uint8_t, 3>& sense) {
  set_outcome(request, FATAL_ERROR, SMGR_ERR_COMPLETION);
  // Fixed format sense: the key is in byte 2, the additional code and its qualifier in bytes 12
  // and 13. The 10 in byte 7 counts the bytes after it, which makes 18 in all.
  const uint8_t fixed[18] = {0x70, 0, sense[0], 0, 0, 0, 0, 10, 0, 0, 0, 0, sense[1], sense[2]};
  std::ranges::copy(fixed, sense_bytes(request));
}

// Spreads the answer over the pieces in order and reports the room left over as an underflow: 96
// bytes for a buffer of 512 leave a residual of 416. Data beyond the last piece is dropped without
// an error. Without pieces, as after a write, the residual is 0 and the outcome stays as it was.
void deliver(preq_struct& request, std::span<const uint8_t> data,
             std::span<const std::span<uint8_t>> pieces) {
  uint32_t residual = 0;
  for (const std::span<uint8_t> piece : pieces) {
    const size_t length = std::min(piece.size(), data.size());
    std::copy_n(data.begin(), length, piece.begin());
    data = data.subspan(length);
    residual += static_cast<uint32_t>(piece.size() - length);
  }
  if (residual) set_outcome(request, NON_FATAL_ERROR, SMGR_ERR_UNDERFLOW);
  // This must follow set_outcome, which clears the residual.
  request.iop_residual = residual;
}

}  // namespace

// Disks.

void sas_disk::describe(PAL_DEVICE_DESCRIPTOR& descriptor) const {
  descriptor.DeviceType = device_SAS;
  descriptor.NumPhys = 2;
}

// Counts commands that failed too, as the adapter records them before it asks the device.
size_t sas_disk::count_of(uint8_t opcode) const {
  return std::ranges::count(received, opcode, [](const bytes& cdb) { return cdb[0]; });
}

// Builds one parameter of 108 bytes for each of the two ports: a head of 8, a phy descriptor of 52
// and four counters of 12. The length bytes leave out what precedes them, hence 104 for the
// parameter and 96 for the phy.
bytes sas_disk::port_log_page() const {
  bytes parameters;
  for (uint8_t port = 0; port < 2; port++) {
    const auto [dwords, disparities, losses, resets] = errors[port];
    bytes parameter(8 + 52 + 4 * 12);
    parameter[1] = port + 1;
    parameter[3] = static_cast<uint8_t>(parameter.size() - 4);
    parameter[7] = 1;
    uint8_t* const phy = &parameter[8];
    phy[3] = static_cast<uint8_t>(parameter.size() - 12);
    to_bytes<be64>(&phy[8], address + port);
    phy[50] = 12;
    for (const uint32_t count : {dwords, disparities, losses, resets}) {
      // Byte 51 counts the counters written so far, so it also gives the place of the next: the
      // first goes to 52, the second to 64. The order in the loop fixes the codes 1 to 4, so it
      // must not change.
      uint8_t* const event = &phy[52 + 12 * phy[51]];
      event[3] = ++phy[51];
      to_bytes<be32>(&event[4], count);
    }
    parameters.insert(parameters.end(), parameter.begin(), parameter.end());
  }
  bytes page = page_with(0, parameters);
  // A log page has its code in byte 0, where page_with leaves a 0.
  page[0] = 0x18;
  return page;
}

sas_answer sas_disk::inquiry(const bytes& cdb) const {
  if (!(cdb[1] & 1)) return {standard_inquiry(*this, 0x00)};
  bytes name = {0x01, 0x03, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0};
  // The ports answer to the address plus 0 and plus 1, so the name of the device itself differs
  // from both.
  to_bytes<be64>(&name[4], address + 3);
  switch (cdb[2]) {
    case 0x00:
      return {page_with(0, {0x00, 0x80, 0x83, 0x86})};
    case 0x80:
      return {serial_number_page(*this)};
    case 0x83:
      return {page_with(0x83, name)};
    case 0x86:
      return {page_with(0x86, bytes(60))};
    default:
      return invalid_field;
  }
}

sas_answer sas_disk::mode_sense(const bytes& cdb) const {
  const uint8_t code = cdb[2] & 0x3F;
  if (code == 0x19 && cdb[3] == 0x01) return {phy_control_page(phys)};
  bytes page(24);
  page[0] = code;
  page[1] = static_cast<uint8_t>(page.size() - 2);
  // This page is built here whatever values are asked for; the others come from mode_pages and are
  // refused when missing there.
  if (code == 0x04) {
    to_bytes<be16>(&page[20], 10000);  // rpm
  } else if (!mode_pages.contains(code)) {
    return invalid_field;
  } else if (cdb[2] >> 6 == 1) {
    // Page control 1 asks for a mask of the bits that may change, not for values. For the caching
    // page it is the mask that MODE SELECT enforces.
    page[2] = page[3] = code == 0x08 ? changeable_caching : 0xFF;
  } else {
    std::ranges::copy(mode_pages.at(code), &page[2]);
  }
  return {mode_data(page)};
}

sas_answer sas_disk::transfer(const bytes& cdb, const bytes& data_out) {
  // The opcodes tell the form: bit 7 marks the 16 byte commands 0x88 and 0x8A, and bit 1 the
  // writes 0x2A and 0x8A.
  const bool is_long = cdb[0] & 0x80;
  const uint64_t first =
      is_long ? uint64_t{from_bytes<be64>(&cdb[2])} : uint64_t{from_bytes<be32>(&cdb[2])};
  const uint32_t count =
      is_long ? uint32_t{from_bytes<be32>(&cdb[10])} : uint32_t{from_bytes<be16>(&cdb[7])};
  // A transfer may end exactly at the last block: of 1000 blocks, 8 can start at 992 but not at
  // 993.
  if (first + count > blocks) return {.sense = {0x05, 0x21, 0}};
  const bool writes = cdb[0] & 0x02;
  // Each failure uses up one, so a read repeated often enough succeeds.
  if (!writes && garbled_reads > 0) {
    garbled_reads--;
    return {.sense = {0x0B, 0x47, 0}};
  }
  // An empty optional compares less than any number, so without a bad block this is false. A read
  // across the bad block fails as a whole; a write across it repairs it.
  if (unreadable_block >= first && unreadable_block < first + count) {
    if (!writes) return {.sense = {0x03, 0x11, 0}};
    unreadable_block.reset();
  }
  sas_answer answer;
  for (uint32_t i = 0; i < count; i++) {
    if (writes) {
      // The end is formed from the last byte, because at() would throw for the index one past the
      // end. It also throws when the host sent less than the command announces.
      medium[first + i].assign(&data_out.at(i * 512), &data_out.at(i * 512 + 511) + 1);
    } else {
      // Blocks missing from the medium read as zeros.
      const bytes block = medium.contains(first + i) ? medium[first + i] : bytes(512);
      answer.data.insert(answer.data.end(), block.begin(), block.end());
    }
  }
  return answer;
}

sas_answer sas_disk::serve(const bytes& cdb, const bytes& data_out) {
  // A sense key of 0 stands for no error, so a spinning disk answers with plain success.
  const sas_answer readiness = {.sense = spinning ? std::array<uint8_t, 3>{}
                                                  : std::array<uint8_t, 3>{0x02, 0x04, 0x02}};
  bytes data(32);
  switch (cdb[0]) {
    case 0x00:  // TEST UNIT READY
    case 0x2F:  // VERIFY
    case 0x35:  // SYNCHRONIZE CACHE
      return readiness;
    case 0x03:  // REQUEST SENSE
      data[0] = 0x70;
      return {data};
    case 0x12:
      return inquiry(cdb);
    case 0x15: {  // MODE SELECT
      // Byte 3 of the header is the length of the block descriptor, so with one of 8 bytes the
      // page starts at 12.
      const uint8_t* const page = &data_out.at(4 + data_out[3]);
      auto& values = mode_pages[page[0] & 0x3F];
      // The exclusive or finds the bits that would change; one outside the mask refuses the
      // command and leaves the old values.
      if ((page[0] & 0x3F) == 0x08 && (values[0] ^ page[2]) & ~changeable_caching) {
        return {.sense = {0x05, 0x26, 0}};
      }
      values = {page[2], page[3]};
      return {};
    }
    case 0x1A:
      return mode_sense(cdb);
    case 0x1B:  // START STOP UNIT
      // A held disk accepts the command but stays stopped, until a link reset through its expander
      // lets it go.
      spinning = cdb[4] & 1 && !spin_up_held;
      return {};
    case 0x25:  // READ CAPACITY
      // The answer is the number of the last block, one less than the count.
      to_bytes<be32>(&data[0], static_cast<uint32_t>(blocks - 1));
      to_bytes<be32>(&data[4], block_size);
      return {data};
    case 0x9E:
      to_bytes<be64>(&data[0], blocks - 1);
      to_bytes<be32>(&data[8], block_size);
      return {data};
    case 0x4D:  // LOG SENSE
      // A page set by a test takes the place of the one built from the counters.
      if ((cdb[2] & 0x3F) == 0x18) return {false_port_log_page.value_or(port_log_page())};
      return cdb[2] & 0x3F ? invalid_field : sas_answer{page_with(0, {0x00, 0x18})};
    case 0x28:
    case 0x2A:
    case 0x88:
    case 0x8A:
      return spinning ? transfer(cdb, data_out) : readiness;
    default:
      return unknown_command;
  }
}

// Enclosure processors.

void sas_enclosure_processor::describe(PAL_DEVICE_DESCRIPTOR& descriptor) const {
  descriptor.DeviceType = device_SES;
  descriptor.NumPhys = 1;
}

sas_answer sas_enclosure_processor::serve(const bytes& cdb, const bytes&) {
  bytes identity = standard_inquiry(*this, 0x0D);
  identity[6] = 0x40;  // enclosure services
  switch (cdb[0]) {
    case 0x00:
    case 0x03:
      return {};
    case 0x12:
      if (!(cdb[1] & 1)) return {identity};
      // Pages other than the serial number get the list of supported pages instead of an error.
      return {cdb[2] == 0x80 ? serial_number_page(*this) : page_with(0, {0x00, 0x80})};
    case 0x1A:
      return {phy_control_page(phys)};
    case 0x3C:
      return {component_list};
    default:
      return unknown_command;
  }
}

// Expanders.

sas_expander::sas_expander(uint64_t sas_address) : sas_device(sas_address) {
  product = "EXPANDER";
  // Phys 0 to 3 lead up to the controller and have no bay; bays 1 to 4 follow on phys 4 to 7.
  phys.assign(4, {.route = route_subtractive, .connector_type = 0x02});
  for (uint8_t bay = 1; bay <= 4; bay++) phys.push_back({.connector_element = bay, .slot = bay});
}

void sas_expander::describe(PAL_DEVICE_DESCRIPTOR& descriptor) const {
  descriptor.DeviceType = device_EXP;
  descriptor.NumPhys = static_cast<uint16_t>(phys.size());
  // This replaces the single phy that the adapter put in: the four upward phys form one wide link.
  descriptor.DevPhyMap[0] = 0x0F;
  descriptor.BoxID = box_id;
  for (size_t i = 0; i < phys.size(); i++) {
    descriptor.PhyRouteAttr[i] = phys[i].route;
    descriptor.NegLinkRate[i] = six_gigabits;
    descriptor.ConnType[i] = phys[i].connector_type;
    descriptor.DeviceSlotNum[i] = phys[i].slot;
  }
}

void sas_expander::discover(const phy& asked, bytes& response) const {
  constexpr uint8_t end_device = 0x10, ssp = 0x08;
  constexpr uint64_t controller_address = 0x5000'0000'00C0'0000;
  if (const auto* const disk = dynamic_cast<const sas_disk*>(asked.attached)) {
    response[12] = end_device;
    response[15] = ssp;
    // Each port of a disk has its own address, so a disk wired to two expanders shows a different
    // one at each.
    to_bytes<be64>(&response[24], disk->address + asked.attached_port);
    response[50] = disk->spin_up_held;
  } else if (asked.route == route_subtractive) {
    response[12] = end_device;
    response[14] = ssp;
    to_bytes<be64>(&response[24], controller_address);
  }
  response[41] = 0xBB;
  response[45] = asked.connector_type;
  response[46] = asked.connector_element;
  response[108] = asked.slot;
}

sas_answer sas_expander::serve(const bytes& request, const bytes&) {
  enum : uint8_t { unknown_function = 0x01, bad_length = 0x03, no_such_phy = 0x10, vacant = 0x16 };
  const uint8_t function = request.at(1);
  bytes response(116);
  response[0] = 0x41;
  response[1] = function;
  // A refusal is four bytes long, with the result in byte 2.
  const auto refuse = [&](uint8_t result) { return sas_answer{{0x41, function, result, 0}}; };
  // Bytes 2 and 3 announce lengths. An expander without long responses refuses them, except in
  // function 0, whose answer tells whether it has long responses.
  if (!long_responses && function != 0 && request.at(2) + request.at(3)) return refuse(bad_length);
  if (long_responses) response[3] = request.at(2);
  phy* asked = nullptr;
  // Functions from 0x10 on concern one phy, named in byte 9, so its checks are shared here and the
  // cases below can rely on asked.
  if (function >= 0x10) {
    if (request.at(9) >= phys.size()) return refuse(no_such_phy);
    asked = &phys[request[9]];
    if (asked->vacant) return refuse(vacant);
  }
  switch (function) {
    case 0x00:
      response[8] = long_responses ? 0x80 : 0;
      response[36] = zoning;
      break;
    case 0x01:
      response[8] = 0x01;
      put_text(response, 12, 8, vendor);
      put_text(response, 20, 16, product);
      put_text(response, 36, 4, "0200");
      put_text(response, 40, 8, forgets_spin_up ? "QUORVANE" : vendor);
      to_bytes<be16>(&response[48], 0x8005);
      break;
    case 0x10:
      discover(*asked, response);
      // Without an agreed length the answer keeps the short form of 52 bytes, which drops the slot
      // number in byte 108.
      if (response[3] == 0) response.resize(52);
      break;
    case 0x11:
      to_bytes<be32>(&response[12], asked->errors.invalid_dwords);
      to_bytes<be32>(&response[16], asked->errors.disparity_errors);
      break;
    case 0x91:
      if (request.at(10) != 0x01) return refuse(unknown_function);
      asked->link_resets++;
      if (auto* const disk = dynamic_cast<sas_disk*>(asked->attached)) {
        // A disk that was held starts spinning and loses its hold in one step; another keeps its
        // state.
        disk->spinning |= std::exchange(disk->spin_up_held, false);
      }
      break;
    default:
      return refuse(unknown_function);
  }
  return {response};
}

// The adapter.

sas_adapter* sas_adapter::current_ = nullptr;

// It is handed over behind the server's own adapters.
sas_adapter::sas_adapter(host::Controller& controller) : controller_(controller) {
  // The callbacks are plain function pointers and cannot capture, so the replaced service is kept
  // in a static and the object in current_.
  static decltype(host_services::HOST_register_pal_root) hand_over_the_others;
  current_ = this;
  controller.call([](const ts_interface& entries) {
    entries.fill_host_service_table(
        [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
          auto& service = static_cast<host_services*>(table)->HOST_register_pal_root;
          hand_over_the_others = service;
          service = [](PAL_ROOT* root, uint32_t zero) {
            // The replaced service runs first, so the server's own adapters are registered before
            // this one, and its status is what the stack gets.
            const uint32_t status = hand_over_the_others(root, zero);
            current_->join(root);
            return status;
          };
          return 0;
        },
        0, 0, 0);
  });
}

// Requests still in their delay find null here and are dropped.
sas_adapter::~sas_adapter() { current_ = nullptr; }

void sas_adapter::join(PAL_ROOT* root) {
  controller_.call(
      [&](const ts_interface& entries) { adapter_ = entries.VmDriver_AddDevice(root); });
  adapter_->ScanDevices = [](PAL_ROOT*) -> uint32_t {
    current_->scan();
    return scan_done;
  };
  adapter_->SubmitRequest = [](PAL_ROOT*, PALPhyReq* request) -> uint32_t {
    // The delay makes the completion arrive after the submission has returned, not inside it.
    host::after(100us, [request] {
      if (current_) current_->controller_.call([&](const auto&) { current_->serve(*request); });
    });
    return pal_success;
  };
  adapter_->RemoveHandle = [](PAL_ROOT*, uint64_t handle) -> uint32_t {
    // A zero makes describe() ask for a new handle if the device is reported again.
    current_->links_.at(handle)->stack_handle = 0;
    return pal_success;
  };
  adapter_->GetDeviceInfo = [](PAL_ROOT*, uint64_t, host_bus_location* location, void*) {
    *location = {.bus = 9, .slot = 9};
    return uint32_t{pal_success};
  };
  adapter_->vCallIn.reset_target = [](PAL_ROOT* adapter, uint64_t handle) -> uint32_t {
    // The stack passes the adapter's handle, an index into links_, but the completion must name
    // the stack's own.
    adapter->vcallout.complete_task_management(0, current_->links_.at(handle)->stack_handle,
                                               whole_device, DevState::RESET_COMPLETED);
    return 0;
  };
}

PAL_DEVICE_DESCRIPTOR sas_adapter::describe(link& way) {
  PAL_DEVICE_DESCRIPTOR descriptor = {
      .NumHops = 1,
      .WWN = std::bit_cast<uint64_t>(be64(way.device->address + way.port)),
      .PALRootPtr = adapter_,
      .DevPhyMap = {1u << way.port},
      .ParentHandle = way.parent ? way.parent->stack_handle : 0,
      .Handle = way.stack_handle};
  add_phy(descriptor.ParentPhyMap, way.parent_phy);
  // One hop leads to a device on the controller, and each expander above adds one, so a disk
  // behind one expander has two.
  for (const link* above = way.parent; above; above = above->parent) descriptor.NumHops++;
  way.device->describe(descriptor);
  if (!way.stack_handle) {
    // The index becomes the handle that the stack passes back with requests. So links_ must never
    // shrink or be reordered: a pulled link stays in it, marked as unplugged.
    const auto at = std::ranges::find(links_, &way, &std::unique_ptr<link>::get);
    way.stack_handle = adapter_->vcallout.make_handle(descriptor, at - links_.begin());
  }
  return descriptor;
}

void sas_adapter::report_phy(const link& way) {
  // Behind an expander no phy of the controller itself changes.
  if (way.parent) return;
  const uint8_t rate = way.plugged ? six_gigabits : 0;
  adapter_->vcallout.controller_phy_changed(0, {.phy = way.parent_phy, .rate = rate});
}

void sas_adapter::scan() {
  // A parent is plugged before its children and so comes first in links_; its handle thus exists
  // when theirs are described.
  for (const auto& way : links_) {
    if (!way->plugged) continue;
    report_phy(*way);
    PAL_DEVICE_DESCRIPTOR descriptor = describe(*way);
    adapter_->vcallout.add_device(descriptor);
  }
  scanned_ = true;
}

sas_adapter::link& sas_adapter::plug(sas_device& device, link* parent, uint8_t parent_phy,
                                     uint8_t port) {
  link& way = *links_.emplace_back(new link{&device, parent, parent_phy, port, true});
  if (parent) {
    // The cast to a reference throws when the parent is not an expander, and at() when it has no
    // such phy.
    sas_expander::phy& phy = dynamic_cast<sas_expander&>(*parent->device).phys.at(parent_phy);
    phy.attached = &device;
    phy.attached_port = port;
  }
  if (!scanned_) return way;
  controller_.call([&](const auto&) {
    report_phy(way);
    PAL_DEVICE_DESCRIPTOR descriptor = describe(way);
    PALMGR_EVT event = {.type = pal_event_arrival, .device = &descriptor};
    adapter_->vcallout.post_event(event);
  });
  return way;
}

void sas_adapter::pull(link& way) {
  // Children go first, so the stack loses the disks behind an expander before the expander itself.
  for (const auto& child : links_) {
    if (child->parent == &way && child->plugged) pull(*child);
  }
  // This must precede report_phy, which derives the rate from it.
  way.plugged = false;
  if (way.parent) {
    dynamic_cast<sas_expander&>(*way.parent->device).phys[way.parent_phy].attached = nullptr;
  }
  controller_.call([&](const auto&) {
    report_phy(way);
    PALMGR_EVT event = {.type = pal_event_removal, .handle = way.stack_handle};
    // The tasks of the device are ended as removed before the event announces the removal.
    adapter_->vcallout.complete_task_management(0, event.handle, whole_device,
                                                DevState::HOT_REMOVED);
    adapter_->vcallout.post_event(event);
  });
}

void sas_adapter::report_restart(const link& expander, restart stage) {
  controller_.call([&](const auto&) {
    PALMGR_EVT event = {.type = pal_event_rf_mode, .handle = expander.stack_handle};
    // Both stages use the same event type; the flag alone tells the beginning from the end.
    event.detail.phy.flags = stage == restart::begins ? phy_event_start : 0;
    adapter_->vcallout.post_event(event);
  });
}

void sas_adapter::serve(PALPhyReq& sent) {
  preq_struct& request = *sent.UserCmdPtr;
  const link& way = *links_.at(sent.Handle);
  const auto memory = memory_of(request.transfer);
  std::span pieces(memory);
  bytes command(request.scsi_cdb, std::end(request.scsi_cdb));
  // An expander's request has no CDB: the first piece holds the request frame and the second takes
  // the response.
  if (sent.RequestType == PAL_REQ_TYPE_SMP && pieces.size() == 2) {
    command.assign(pieces[0].begin(), pieces[0].end());
    pieces = pieces.subspan(1);
  }
  bytes data_out;
  if (request.transfer.flags & transfer_to_drive) {
    // Data of a write is copied out and the pieces are emptied, so deliver() has nothing to fill
    // and reports no residual.
    for (const auto& piece : std::exchange(pieces, {})) {
      data_out.insert(data_out.end(), piece.begin(), piece.end());
    }
  }

  const bool speaks_smp = dynamic_cast<sas_expander*>(way.device);
  // A pulled device, and one addressed in the wrong protocol, such as a disk by SMP, look as if
  // nobody had answered, and the command is not recorded.
  if (!way.plugged || speaks_smp != (sent.RequestType == PAL_REQ_TYPE_SMP)) {
    set_outcome(request, FATAL_ERROR, SMGR_ERR_SEL_TMO);
  } else {
    way.device->received.push_back(command);
    const sas_answer answer = way.device->serve(command, data_out);
    // Success is set first; set_sense() or deliver() then replaces it where needed.
    set_outcome(request, 0, SMGR_OK);
    answer.sense[0] ? set_sense(request, answer.sense) : deliver(request, answer.data, pieces);
  }
  adapter_->vcallout.complete_request(adapter_, &sent);
}
