// Sums and the digest of stored records.
#include "hal_ostrel/misc/checksum.h"

#include <gmock/gmock.h>

#include <array>
#include <cstring>
#include <vector>

#include "hal_ostrel/misc/block_digest.h"

using testing::ElementsAre;

TEST(Checksum, SumsOfEveryWidth) {
  const std::vector<uint8_t> ones(1000, 0xFF);
  EXPECT_EQ(sum_bytes32(ones.data(), 1000), 255000u);
  // 255000 is 996 * 256 + 24, so the byte sum keeps 24.
  EXPECT_EQ(sum_bytes8(ones.data(), 1000), 255000u % 256);

  // The 27th word is filled too: reading one too many would change the sum. The sum of 26 passes
  // 32 bits and wraps, as the expected product does.
  std::array<uint32_t, 27> words;
  words.fill(0xF0000001);
  EXPECT_EQ(sum_dwords32(words.data()), uint32_t{0xF0000001u * 26u}) << "26 words, no more";

  // A null area sums to 0 whatever length is given.
  EXPECT_EQ(sum_bytes32(nullptr, 9), 0u);
  EXPECT_EQ(sum_dwords32(nullptr), 0u);
}

TEST(Checksum, AnAreaWithItsChecksumByteSumsToZero) {
  uint8_t area[256];
  for (int i = 0; i < 255; i++) area[i] = static_cast<uint8_t>(i * 13 + 5);
  area[255] = checksum_byte(area, 255);
  EXPECT_EQ(sum_bytes8(area, 256), 0u);
}

// Drives carry these results: a change here makes their drives strangers.
TEST(BlockDigest, NeverChanges) {
  // The digest starts from a zero state and a zero block that differs only in its first three
  // bytes.
  uint32_t state[4] = {};
  uint32_t block[16] = {};
  std::memcpy(block, "abc", 3);
  hash_block_transform(state, block);
  EXPECT_THAT(state, ElementsAre(0xFED49628, 0x5C577A51, 0x00BD54E8, 0xE7DA7944));
  // Without a block the state stays as it was.
  hash_block_transform(state, nullptr);
  EXPECT_EQ(state[0], 0xFED49628u);
}
