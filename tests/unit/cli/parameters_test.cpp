#include "src/cli/parameters.h"

#include <cstring>
#include <random>
#include <vector>

#include "src/resource/lreq.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

struct shelf {
  uint32_t height;
  uint16_t widths[2];
};
struct shop {
  uint8_t open;
  char name[16];
  shelf shelves[2];
  uint64_t stock;
  uint8_t colour[3];
  uint32_t unit;
};

}  // namespace

FIELD_TABLE(shelf, FIELD(height), FIELD(widths));
FIELD_TABLE(shop, FIELD(open), FIELD(name), FIELD(shelves), FIELD(stock), FIELD(colour).as_block(),
            FIELD(unit));

namespace {

constexpr char format_message[] =
    "   Parameter format is: field_name=value, or field.subfield=value, or "
    "field.subfield[index]=value, or array[index]=value\n";

// The words of a command as its handler gets them.
struct words {
  std::vector<std::string> texts;
  std::vector<char*> pointers;

  words(std::initializer_list<std::string> list) : texts(list) {
    for (std::string& text : texts) pointers.push_back(text.data());
  }
  uint32_t count() const { return static_cast<uint32_t>(pointers.size()); }
  char** data() { return pointers.data(); }
};

class ParametersTest : public CliTest {
 protected:
  int32_t apply(words arguments, shop& record) {
    return cli_parse_params(arguments.count(), arguments.data(), record);
  }
};

TEST_F(ParametersTest, ReadsNumbers) {
  const struct {
    const char* text;
    uint64_t value;
    const char* message;
  } cases[] = {
      {"", 0, ""},
      {"10", 10, ""},
      {"0xa", 10, ""},
      {"ah", 10, ""},
      {"12h", 18, ""},
      {"0xffffffffffffffff", UINT64_MAX, ""},
      {"18446744073709551615", UINT64_MAX, ""},
      {"18446744073709551616", 0,
       "(decimal value '18446744073709551616' too large, treating as 0, caller=0x0)\n"},
      {"18446744073709551619", 0,
       "(decimal value '18446744073709551619' too large, treating as 0, caller=0x0)\n"},
      {"100000000000000000000", 0,
       "(decimal value '100000000000000000000' too large, treating as 0, caller=0x0)\n"},
      {"fffffffffffffffffh", 0, "(hex value 'fffffffffffffffffh' too large, treating as 0)\n"},
      {"0x", 0, "(invalid numeric value '0x' treated as 0, caller=0x0\n)"},
      {"12h34", 0, "(invalid numeric value '12h34' treated as 0, caller=0x0\n)"},
      {"1a", 0, "(invalid numeric value '1a' treated as 0, caller=0x0\n)"},
      {"-1", 0, "(invalid numeric value '-1' treated as 0, caller=0x0\n)"},
      {"0x1g", 0, "(hex value '1g' treated as 0)\n"},
  };
  for (const auto& number : cases) {
    uint64_t value = 1;
    EXPECT_EQ(printed([&] { value = cli_parse_number(number.text); }), number.message);
    EXPECT_EQ(value, number.value) << number.text;
  }
}

TEST_F(ParametersTest, SetsFieldsByPath) {
  shop record = {};
  memset(record.name, '#', sizeof record.name);
  EXPECT_EQ(printed([&] {
              EXPECT_EQ(
                  apply({"open=1", "name=\"Al\"", "shelves.widths[1]=0x1234", "stock=ffh"}, record),
                  0);
            }),
            "");
  EXPECT_EQ(record.open, 1);
  EXPECT_EQ(memcmp(record.name, "\"Al\"\0\0\0\0\0\0\0\0\0\0\0", 16), 0);
  EXPECT_EQ(record.shelves[0].widths[1], 0x1234);
  EXPECT_EQ(record.stock, 0xFFu);
}

TEST_F(ParametersTest, RefusesWhatItCantApply) {
  const struct {
    const char* text;
    const char* message;
  } cases[] = {
      {"closed=1", "   Field name is not defined\n"},
      {"shelves[2]=1", "   Index out of bounds\n"},
      {"shelves.widths[2]=1", "   Index out of bounds\n"},
      {"shelves.depth=1", "subfield_name is not defined\n"},
      {"open.height=1", "subfield_name is not defined\n"},
      {"colour=1", "ALERT:    Unsupported field length\n"},
      {"open", format_message},
      {"=1", format_message},
      {"open=", format_message},
      {"shelves.=1", format_message},
      {"shelves.height.x=1", format_message},
      {"shelves[0].height=1", format_message},
      {"shelves[]=1", format_message},
      {"shelves[1", format_message},
      {"shelves[1]", format_message},
  };
  for (const auto& assignment : cases) {
    shop record = {};
    const std::string output = printed([&] {
      EXPECT_EQ(apply({"stock=3", assignment.text, "stock=4"}, record), -1) << assignment.text;
    });
    EXPECT_EQ(output.substr(0, strlen(assignment.message)), assignment.message) << assignment.text;
    shop expected = {};
    expected.stock = 3;
    EXPECT_EQ(memcmp(&record, &expected, sizeof record), 0) << assignment.text;
  }
}

TEST_F(ParametersTest, ShowsHowItReadARefusedArgument) {
  shop record = {};
  EXPECT_EQ(printed([&] { apply({"shelves.depth[3]=\"x y\""}, record); }),
            "subfield_name is not defined\n"
            "  field_name                       = shelves\n"
            "  subfield_name                    = depth\n"
            "  value_string                     = \"x y\"\n"
            "  index                            = 0x0000000000000003 = 3               \n"
            "  value                            = 0x0000000000000000 = 0               \n"
            "  index_is_valid                   = 0x01       = 1       \n"
            "  value_is_string                  = 0x01       = 1       \n");
}

TEST_F(ParametersTest, NamesOfTheRequestComeFirst) {
  lreq_struct request = {};
  shop record = {};
  const auto set = [&](words arguments) {
    return cli_parse_params(arguments.count(), arguments.data(), &request, &record,
                            field_table<shop>::rows, false);
  };
  EXPECT_EQ(set({"cdb=1", "block=0x1122334455667788", "count=9", "open=2"}), 0);
  EXPECT_EQ(request.block, 0x1122334455667788u);
  EXPECT_EQ(request.block_count, 9u);
  EXPECT_EQ(record.open, 2);
  EXPECT_EQ(set({"pdrive=0xabcd"}), 0);
  EXPECT_EQ(request.block, 0x112233ABCD667788u);

  const std::string output = printed([&] { EXPECT_EQ(set({"unit=1"}), -1); });
  EXPECT_EQ(output.substr(0, 24), "   Ambiguous field name\n");
}

TEST_F(ParametersTest, HelpWordsShowTheDefaultsInsteadOfRunning) {
  shelf record = {7, {}};
  const auto run = [&](words arguments, bool show) {
    return cli_parse_params_usage(arguments.count(), arguments.data(), record, "build", show);
  };
  EXPECT_EQ(printed([&] { EXPECT_EQ(run({"options"}, false), -1); }),
            "  Usage: build\n"
            "  Default Values:\n"
            "    height                           = 0x00000007 = 7       \n");
  EXPECT_EQ(printed([&] { EXPECT_EQ(run({"height=8"}, true), 0); }),
            "  Values Used:\n"
            "    height                           = 0x00000008 = 8       \n");
  const std::string output = printed([&] { EXPECT_EQ(run({"height=9", "x"}, true), -1); });
  EXPECT_EQ(output, std::string(format_message) +
                        "  Usage: build\n"
                        "  Current Values before the parsing error:\n"
                        "    height                           = 0x00000009 = 9       \n");
  words none({"x"});
  EXPECT_EQ(printed([&] {
              EXPECT_EQ(cli_parse_params_usage(1, none.data(), nullptr, 0, nullptr, "run", true),
                        -1);
            }),
            "  Usage: run\n  No extra parameters\n");
}

TEST_F(ParametersTest, SetsAndClearsFlagBits) {
  constexpr flag_bit bits[] = {{"red", 0x1, "Red light"}, {"green", 0x10, "Green light"}};
  uint32_t flags = 0x100;
  const auto run = [&](words arguments) {
    return cli_flag_bits_command(arguments.count(), arguments.data(), &flags, "set lights", bits);
  };
  EXPECT_EQ(run({"red=1", "green=1"}), 0);
  EXPECT_EQ(flags, 0x111u);
  EXPECT_EQ(run({"red=2"}), 0);
  EXPECT_EQ(flags, 0x110u);
  EXPECT_EQ(run({"value=5", "green=1"}), 0);
  EXPECT_EQ(flags, 5u);
  EXPECT_EQ(printed([&] { EXPECT_EQ(run({"blue=1"}), -1); }),
            "   Usage: set lights [value=#][red=1|0][green=1|0]\n"
            "     value - sets the whole flags (should be the only parameter)\n"
            "     red - Red light\n"
            "     green - Green light\n");
  EXPECT_EQ(run({}), -1);
  EXPECT_EQ(flags, 5u);
}

// Whatever is typed, the record's neighbours stay as they are and the parser comes back.
TEST_F(ParametersTest, SurvivesMalformedArguments) {
  const std::string valid = "shelves.widths[1]=\"a b\"";
  std::vector<std::string> inputs;
  for (size_t length = 0; length <= valid.size(); ++length) {
    inputs.push_back(valid.substr(0, length));
    inputs.push_back(valid.substr(length));
  }
  for (const char* start : {"", "name=", "name=\"", "open.", "shelves[", "stock=0x", "stock="}) {
    for (const char filling : {'1', 'h', '"', '[', ']', '.', '=', '\x01', '\xFF', '%'}) {
      for (const size_t length : {1, 254, 255, 256, 5000}) {
        inputs.push_back(start + std::string(length, filling));
        inputs.push_back(inputs.back() + "\"");
        inputs.push_back(inputs.back() + "=1");
      }
    }
  }
  std::mt19937 random(1);
  const std::string alphabet = "shelves.widths[01]=\"%s\x7F";
  for (int i = 0; i < 2000; ++i) {
    std::string text;
    for (size_t length = random() % 20; length > 0; --length)
      text += alphabet[random() % alphabet.size()];
    inputs.push_back(text);
  }

  struct {
    uint64_t before = 0x5A5A5A5A;
    shop record = {};
    uint64_t after = 0xA5A5A5A5;
  } guarded;
  for (const std::string& input : inputs) apply({input}, guarded.record);
  EXPECT_EQ(guarded.before, 0x5A5A5A5Au);
  EXPECT_EQ(guarded.after, 0xA5A5A5A5u);
}

}  // namespace
