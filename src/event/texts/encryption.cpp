// What becomes of encrypted units and their keys.
#include <iterator>

#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"

namespace {

struct encryption_text {
  uint8_t subclass;
  uint8_t detail;
  const char* text;
};
constexpr encryption_text texts[] = {
    {0, 0, "Encryption has been configured for local key management mode"},
    {0, 1, "Encryption has been configured for remote key management mode"},
    {0, 2, "Encryption has been disabled"},
    {0, 3, "Plaintext logical drives can be created while encryption is enabled"},
    {0, 4, "Plaintext logical drives cannot be created while encryption is enabled"},
    {0, 5, "Local controller caching of drive keys has been enabled"},
    {0, 6, "Local controller caching of drive keys has been disabled"},
    {0, 7, "Encryption has been enabled"},
    {1, 0, "The encryption master key has been set"},
    {1, 1, "The encryption master key has been changed"},
    {1, 2, "The crypto officer password has been set"},
    {1, 3, "The crypto officer password recovery question and answer have been set"},
    {1, 4, "The user password has been set"},
    {1, 5, "The crypto officer password has been reset using the recovery parameters"},
    {1, 6, "The controller password has been set"},
    {1, 7, "The controller password has been cleared"},
    {1, 8, "The controller password has been temporarily disabled"},
    {1, 9, "The controller password has been re-enabled"},
    {1, 10, "The encryption role permissions have been changed"},
    {1, 11, "The encryption role permissions have been reset"},
    {2, 0, "An attempt to change the crypto officer password was rejected"},
    {2, 1, "The crypto officer password reset is disabled due to many failed attempts"},
    {2, 2, "The crypto officer password reset has been enabled"},
    {2, 3, "A failed attempt to enter the controller password has been detected"},
    {2, 4, "The controller is locked due to many failed controller password attempts"},
    {2, 5, "A failed attempt to login as the crypto officer has been detected"},
    {2, 6, "Crypto officer login is temporarily disabled due to many failed login attempts"},
    {2, 7, "Crypto officer login is re-enabled"},
    {2, 8, "A failed attempt to login as the user has been detected"},
    {2, 9, "User login is temporarily disabled due to many failed login attempts"},
    {2, 10, "User login is re-enabled"},
    {3, 0, "Critical security parameters have been zeroized per request"},
    {3, 1, "Critical security parameters have been zeroized because of a corrupted NVRAM"},
    {4, 0, "A communication failure with Kivo has occurred"},
    {4, 1, "A communication failure with the remote key manager has occurred"},
    {4, 2, "Locally cached drive keys cleared per security settings"},
    {5, 0, "A master key needed by this controller was missing on the remote key manager"},
    {5, 1, "An incorrect master key was present in the remote key manager"},
    {5, 2, "Drive keys needed by this controller are missing on the remote key manager"},
    {5, 3, "Incorrect drive keys were present in the remote key manager"},
    {6, 0, "Encrypted logical drives are offline because encryption is not enabled"},
    {6, 1, "Encrypted logical drives are offline because of an encryption mode mismatch"},
    {6, 2, "Encrypted logical drives are offline because encryption is not supported"},
    {6, 3, "Encrypted logical drives are offline because of a local master key mismatch"},
    {7, 0, "Kivo is set to operate with a redundant remote key manager configuration"},
    {7, 1, "Kivo is set to operate with a non-redundant remote key manager configuration"},
    {7, 2, "Remote key manager configuration is no longer redundant"},
    {7, 3, "Remote key manager redundancy has been re-established"},
    {8, 0, "Logical drive U%02u with a different local master key has been imported"},
};

}  // namespace

void event_text_encryption(event_record& record) {
  for (const encryption_text& row : texts) {
    if (row.subclass != record.subclass || row.detail != record.detail) continue;
    // Only one text has a place for a number: a unit's, which these events don't carry.
    return set_event_text(record, row.text, +record.detail);
  }
}
