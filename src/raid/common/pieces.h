// What every level needs to turn a piece of a logical request into physical requests.
#pragma once

#include <cstdint>
#include <utility>

#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"

// A cleared request of the owner: its embedded one if that is free, else one from the pool, for
// which the task may wait.
preq_struct& take_physical(lreq_struct& owner, preq_originator originator = ORIG_HOST_IO);
// What take_physical does to its request, for one that preq_reset() has cleared already.
void clear_physical(preq_struct& request, lreq_struct& owner, preq_originator originator);
// Copies all but `collected`, of which the copy keeps `pre_allocated` alone. A list in a block of
// its own is shared, and the caller counts the new holder.
void copy_physical(preq_struct& copy, const preq_struct& original);

// `command` is BMIC_READ or BMIC_WRITE.
void address_physical(preq_struct& request, uint8_t command, uint32_t drive, uint64_t block,
                      uint32_t count);
inline void set_stripe_range(preq_struct& request, unit_range range) {
  request.stripe = range.start;
  request.stripe_length = range.length;
}

// The data of an addressed request: in the logical request's list from `offset` blocks on, in one
// run or in the strip pattern of build_sg; or in a buffer, whose `node` (or null) it releases once.
struct strip_pattern {
  uint32_t first_bytes = 0;
  uint32_t strip_bytes = 0;
  uint32_t gap_bytes = 0;
};
void use_logical_list(preq_struct& request, uint32_t offset, strip_pattern pattern = {});
void use_buffer(preq_struct& request, void* data, xrram_node* node);
// A buffer for the owner's requests, for which the task may wait. Each of the `holders` releases
// `node` once.
uint8_t* take_buffer(lreq_struct& owner, uint32_t blocks, xrram_node** node, uint32_t holders);
// When the read succeeds its data is XORed into `target`.
void xor_on_completion(preq_struct& read, void* target);

void zero_blocks(void* data, uint32_t count);

// Links requests by `next_request`.
struct request_chain {
  preq_struct* first = nullptr;
  preq_struct* last = nullptr;
  uint32_t length = 0;

  // Appends the request with all that is chained to it.
  void append(preq_struct& request) {
    (last ? last->next_request : first) = &request;
    for (last = &request, length++; last->next_request; last = last->next_request) length++;
  }
};

enum class stripe_order : uint8_t {
  ignore_locks,    // the issuer holds the range, or nobody can be in the way
  wait_for_locks,  // wait until the range is free, but take no lock
  hold_lock,
};
// Gives back `order`, or ignore_locks when the request's issuer has locked the range itself.
stripe_order order_for(const lreq_struct& request, stripe_order order);
// Reads hold a lock only while their unit's blocks are being moved.
stripe_order read_order(const lreq_struct& request);

// Starts `first` and what is chained to it, in its turn for its stripe range. Every request of
// `releasers`, which is that chain or the one that follows it as its sequence, pays one unlock.
// All of them may be gone afterwards, and their logical request too.
void start_chain(preq_struct& first, const request_chain& releasers, stripe_order order);
inline void start_chain(const request_chain& chain, stripe_order order) {
  start_chain(*chain.first, chain, order);
}
// Ends the requests as failed without sending them.
void fail_chain(const request_chain& chain);

// Counts the pieces of a request, or of the part that is served now. It keeps `physical_count`
// while early pieces may complete and later ones are built: that can't fall to 0 before the last
// piece has been announced.
class piece_counter {
 public:
  explicit piece_counter(lreq_struct& request)
      : request_(request), begin_(std::exchange(request.next_part, 0)) {}
  // The blocks of the request that were served in earlier parts.
  uint32_t begin() const { return begin_; }
  // Call it before the piece's requests are started. `done` blocks of the request are planned then.
  // The part ends there if it has used up what one may take from the pools: so go by complete(),
  // not by the request's length.
  void announce(uint32_t requests, uint32_t done);
  // The last piece was announced. Once it is started, the request may be gone.
  bool complete() const { return complete_; }

 private:
  lreq_struct& request_;
  const uint32_t begin_;
  uint32_t announced_ = 0;
  bool complete_ = false;
};
