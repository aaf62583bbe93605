// The firmware versions that an enclosure tells in the texts of its elements. Declared in
// ses_pages.h.
#include <algorithm>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/format.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/display/subcomponents.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/ses_buffer.h"

namespace {

constexpr uint32_t version_length = 4;

// The descriptors of the elements, one after the other. Behind the page's end there are only empty
// texts.
class element_texts {
 public:
  explicit element_texts(std::span<const uint8_t> page) : rest_(page) { skip(ses_header_size); }

  std::string_view next() {
    constexpr size_t header = 4, length_at = 2;
    if (rest_.size() < header) return {};
    const size_t length = from_bytes<be16>(&rest_[length_at]);
    skip(header);
    const std::string_view text(reinterpret_cast<const char*>(rest_.data()),
                                std::min(length, rest_.size()));
    skip(length);
    return text;
  }

 private:
  void skip(size_t length) { rest_ = rest_.subspan(std::min(length, rest_.size())); }

  std::span<const uint8_t> rest_;
};

// Four characters of a text, behind a comma.
struct version_text {
  char text[version_length + 2] = {};

  explicit version_text(std::string_view from, size_t at = 0) {
    if (at >= from.size()) return;
    text[0] = ',';
    std::copy_n(from.data() + at, std::min<size_t>(version_length, from.size() - at), text + 1);
  }
};

class version_list {
 public:
  explicit version_list(uint32_t sep) : sep_(sep) {}

  void add(const ses_type_header& type, element_texts& texts) {
    const std::string_view overall = texts.next();
    if (type.type == ses_cooling) add_one("FAN%u", ++fans_, overall);
    if (type.type == ses_display) add_one("7SEG%u", ++displays_, overall);
    for (uint32_t element = 0; element < type.element_count; element++) {
      const std::string_view text = texts.next();
      if (element == 0) group_has_texts_ = !text.empty();
      if (!group_has_texts_) continue;
      if (type.type == ses_power_supply) add_one("PWR%u", element, text);
      if (type.type != ses_services_controller) continue;
      if (element == 0) module_groups_++;
      add_module(text);
    }
  }

 private:
  void add_one(const char* name_format, uint32_t number, std::string_view text) {
    char name[sizeof(sub_component_info_message::name)];
    bounded_snprintf(name, sizeof name, name_format, number);
    add_sub_component_info_message(sep_, name, version_text(text).text);
  }

  // After the modules themselves come two microcontrollers.
  void add_module(std::string_view text) {
    constexpr uint32_t second_version_at = 26;
    if (module_groups_ == 3) return add_one("HMPIC", 0, text);
    if (module_groups_ == 4) return add_one("LEDC", 0, text);
    if (module_groups_ > 4) return;
    char name[sizeof(sub_component_info_message::name)];
    char versions[2 * sizeof(version_text)];
    bounded_snprintf(name, sizeof name, "IOM%u", module_groups_);
    bounded_snprintf(versions, sizeof versions, "%s%s", version_text(text).text,
                     version_text(text, second_version_at).text);
    add_sub_component_info_message(sep_, name, versions);
  }

  const uint32_t sep_;
  uint32_t fans_ = 0, displays_ = 0, module_groups_ = 0;
  bool group_has_texts_ = false;
};

}  // namespace

void encl_ses_collect_component_versions(uint32_t sep) {
  uint32_t length = 0;
  if (command_failed(encl_ses_get_page_length(ses_descriptor_page, sep, &length))) return;
  const ses_buffer page(length);
  if (command_failed(encl_ses_receive_diagnostic(ses_descriptor_page, sep, page.bytes(), length)))
    return;

  stack_lock_guard lock;
  const uint32_t box = drive_params[sep].box_index;
  if (box >= box_count) return;
  const uint32_t module = ses_module_of_sep(box, sep);
  if (module == no_io_module) {
    return SetEnclError(std::source_location::current(), box, encl_error_no_active_module, "");
  }
  element_texts texts({page.bytes(), length});
  version_list versions(sep);
  for (const ses_type_header& type : ses_types(sas_enclosure[box].io_module[module].ses_pages))
    versions.add(type, texts);
}
