// Whether a carrier is genuine: it must answer a challenge as its maker's carriers do. Declared in
// carrier.h.
#include <cstring>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "src/encl/i2c_backplane/transfers.h"

namespace {

using bytes16 = uint8_t[16];

// None are built in: without usable values no carrier is genuine.
struct {
  bool usable;
  uint8_t key;
  bytes16 challenge;
  bytes16 response;
} yc_auth_values;  // written once, before the first authentication

// How far a carrier has come with its challenge.
enum class relay : uint8_t {
  done,
  no_version,
  challenge_not_sent,
  challenge_not_read,
  challenge_changed,
  key_not_sent,
  no_acknowledgement,
  no_response,
};

bool send_key(uint8_t address, uint32_t box, uint8_t key) {
  return backplane_write_key(address, box, carrier_control_2, carrier_key_select_tag) &&
         backplane_write_register(address, box, carrier_control_2, key);
}

bool read_control_2(uint8_t address, uint32_t box) {
  constexpr uint32_t tries = 3;
  uint8_t ignored;
  for (uint32_t i = 0; i < tries; i++)
    if (backplane_read_register(address, box, carrier_control_2, ignored)) return true;
  return false;
}

// `pause_of` gives the ticks that a carrier needs for its answer, by its version and type.
template <class Pause>
relay relay_challenge(const char* name, uint8_t address, uint32_t box, uint8_t key,
                      const bytes16& challenge, bytes16& response, Pause pause_of) {
  const backplane_sequence alone(box);
  uint8_t version, type;
  if (!backplane_read_register(address, box, carrier_application_version, version) ||
      !backplane_read_register(address, box, carrier_type, type)) {
    return relay::no_version;
  }
  bytes16 echo;
  for (uint32_t i = 0; i < sizeof challenge; i++) {
    const auto number = static_cast<uint8_t>(carrier_challenge + i);
    if (backplane_write_register(address, box, number, challenge[i])) continue;
    log_error("%s: error sending challenge value i = %u\n", name, i);
    return relay::challenge_not_sent;
  }
  if (i2c_backplane_read(address, box, carrier_challenge, sizeof echo, echo) != sizeof echo)
    return relay::challenge_not_read;
  if (memcmp(echo, challenge, sizeof echo) != 0) return relay::challenge_changed;
  if (!send_key(address, box, key)) return relay::key_not_sent;
  if (!read_control_2(address, box)) return relay::no_acknowledgement;
  if (const uint32_t pause = pause_of(version, type)) sleep_ticks(pause);
  return i2c_backplane_read(address, box, carrier_response, sizeof response, response) ==
                 sizeof response
             ? relay::done
             : relay::no_response;
}

constexpr uint32_t slow_answer = 400, quick_answer = 50;

// Asks the carrier of drive 0, twice, since a garbled response looks like a good one.
bool relay_through_first_drive(authentication_block& block) {
  constexpr const char* name = "generate_authentication_response";
  constexpr const char* errors[] = {"",
                                    "%s: error reading firmware version.\n",
                                    "%s: error sending challenge value.\n",
                                    "%s: error reading challenge values the second time\n",
                                    "%s: error validating challenge value.\n",
                                    "%s: error sending key_index\n",
                                    "%s: error reading YC_CONTROL_REG_2.\n",
                                    "%s: error reading respone value.\n"};
  const drive_params_entry& first = drive_params[0];
  if (!first.drive_present || first.i2c_device_id == no_i2c_address) return false;
  const uint8_t address = first.i2c_device_id;
  const uint32_t box = first.box_index;
  bytes16 responses[2];
  for (bytes16& response : responses) {
    const relay result = relay_challenge(
        name, address, box, block.key, block.challenge, response,
        [](uint8_t version, uint8_t) { return version > 3 ? quick_answer : slow_answer; });
    if (result != relay::done) {
      log_error(errors[static_cast<uint8_t>(result)], name);
      return false;
    }
  }
  if (memcmp(responses[0], responses[1], sizeof responses[0]) != 0) return false;
  memcpy(block.response, responses[0], sizeof block.response);
  return true;
}

bool answers(const authentication_block& reply, const authentication_block& request) {
  return reply.key == request.key &&
         memcmp(reply.challenge, request.challenge, sizeof reply.challenge) == 0 &&
         memcmp(reply.response, reply.challenge, sizeof reply.response) != 0;
}

}  // namespace

void yc_load_authentication_values() {
  struct {
    uint8_t header[bootstrap_header_size];
    uint8_t key;
    bytes16 challenge;
    bytes16 response;
  } entry;
  static_assert(sizeof entry == 36);
  yc_auth_values.usable = false;
  if (bootstrap_read_entry(&entry, sizeof entry, bootstrap_carrier_table) != bootstrap_ok) {
    log_alert(
        "Using default Yarrow Carrier authentication values because authen data could not be "
        "found\n");
  } else if (memcmp(entry.challenge, entry.response, sizeof entry.challenge) == 0) {
    log_alert(
        "Using default Yarrow Carrier authentication values because challenge value equals "
        "response value\n");
  } else {
    yc_auth_values.key = entry.key;
    memcpy(yc_auth_values.challenge, entry.challenge, sizeof entry.challenge);
    memcpy(yc_auth_values.response, entry.response, sizeof entry.response);
    yc_auth_values.usable = true;
  }
}

uint8_t authenticate_yarrow_carrier(uint8_t address, uint32_t box) {
  constexpr const char* name = "authenticate_yarrow_carrier";
  if (!i2c_is_valid_backplane_subsystem_addr(address) || box >= box_count) {
    log_error("%s: bad addr.. addr=%u, box=%u\n", name, address, box);
    return carrier_unreachable;
  }
  if (!yc_auth_values.usable) return carrier_not_genuine;
  bytes16 response;
  const relay result = relay_challenge(
      name, address, box, yc_auth_values.key, yc_auth_values.challenge, response,
      [](uint8_t version, uint8_t type) { return type == 1 && version < 4 ? slow_answer : 0; });
  switch (result) {
    case relay::done:
      return memcmp(response, yc_auth_values.response, sizeof response) == 0 ? carrier_genuine
                                                                             : carrier_not_genuine;
    case relay::challenge_changed:
      log_error("%s: error validating challenge value.\n", name);
      return carrier_not_genuine;
    case relay::challenge_not_read:
      log_error("%s: error reading challenge values the second time\n", name);
      return carrier_unreachable;
    case relay::no_acknowledgement:
      log_error("%s: error reading YC_CONTROL_REG_2. addr=%u status=%d\n", name, address, 0);
      return carrier_unreachable;
    default:
      return carrier_unreachable;
  }
}

void generate_authentication_response(authentication_block& block) {
  constexpr const char* name = "generate_authentication_response";
  stack_lock_guard lock;
  memcpy(block.response, block.challenge, sizeof block.response);
  bool answered = relay_through_first_drive(block);
  const authentication_block request = block;
  for (uint32_t box = 0; box < box_count; box++) {
    const uint32_t sep = encl_sep_offering(box, sep_has_carriers);
    if (sep == device_not_found) continue;
    authentication_block reply = request;
    uint32_t status =
        send_to_carrier_sep(sep, {.command = sep_write_authentication,
                                  .data = &reply,
                                  .length = offsetof(authentication_block, response)});
    if (command_failed(status)) log_alert("%s: status=0x%02X D%03u\n", name, status, sep);
    if (answered) continue;
    status = send_to_carrier_sep(
        sep, {.command = sep_read_authentication, .data = &reply, .length = sizeof reply});
    if (command_failed(status)) {
      log_alert("%s: status READ_AUTHENTICATION VALUES from internal_command = 0x%02X D%03u\n",
                name, status, sep);
    } else if (answers(reply, request)) {
      memcpy(block.response, reply.response, sizeof block.response);
      answered = true;
    }
  }
}
