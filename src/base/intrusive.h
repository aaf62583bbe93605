// Queues and lists that link their items through the items' own fields, so that they never
// allocate. All zeros is empty. They take no lock: their owner names the one that guards them.
//
//   intrusive_queue<preq_struct, &preq_struct::next_complete> finished;
//   finished.push_back(request);
//   while (preq_struct* first = finished.pop_front()) complete(*first);
#pragma once

#include <utility>

// Reads an item's link before the loop's body runs: the body may unlink or free that item.
template <class Item, Item* Item::*next>
class link_iterator {
 public:
  explicit link_iterator(Item* item) : item_(item), next_(item ? item->*next : nullptr) {}
  Item& operator*() const { return *item_; }
  link_iterator& operator++() { return *this = link_iterator(next_); }
  bool operator==(const link_iterator& other) const { return item_ == other.item_; }

 private:
  Item* item_;
  Item* next_;
};

// Singly linked: first in, first out.
template <class Item, Item* Item::*next>
struct intrusive_queue {
  Item* head;
  Item* tail;

  bool empty() const { return !head; }
  auto begin() const { return link_iterator<Item, next>(head); }
  auto end() const { return link_iterator<Item, next>(nullptr); }

  // A null `before` stands for the front, here and in remove_after.
  void insert_after(Item* before, Item& item) {
    Item*& link = before ? before->*next : head;
    item.*next = link;
    if (!link) tail = &item;
    link = &item;
  }
  void push_front(Item& item) { insert_after(nullptr, item); }
  void push_back(Item& item) {
    item.*next = nullptr;
    (tail ? tail->*next : head) = &item;
    tail = &item;
  }

  // Null when no item follows.
  Item* remove_after(Item* before) {
    Item*& link = before ? before->*next : head;
    Item* const item = link;
    if (!item) return nullptr;
    link = std::exchange(item->*next, nullptr);
    if (!link) tail = before;
    return item;
  }
  Item* pop_front() { return remove_after(nullptr); }

  // Searches from the front; false when the item isn't queued.
  bool remove(const Item& item) {
    Item* before = nullptr;
    for (Item* at = head; at && at != &item; at = at->*next) before = at;
    return remove_after(before) != nullptr;
  }

  // For work that is collected under a lock and done outside it.
  intrusive_queue take_all() { return std::exchange(*this, {}); }
};

// Doubly linked: any item leaves without a search. An item outside the list has null links.
template <class Item, Item* Item::*next, Item* Item::*previous>
struct intrusive_list {
  Item* head;
  Item* tail;

  bool empty() const { return !head; }
  auto begin() const { return link_iterator<Item, next>(head); }
  auto end() const { return link_iterator<Item, next>(nullptr); }

  // Only for items whose links serve no other list.
  bool contains(const Item& item) const { return item.*previous || head == &item; }

  // A null `before` stands for the front.
  void insert_after(Item* before, Item& item) {
    Item*& link = before ? before->*next : head;
    item.*previous = before;
    item.*next = link;
    (link ? link->*previous : tail) = &item;
    link = &item;
  }
  void push_front(Item& item) { insert_after(nullptr, item); }
  void push_back(Item& item) { insert_after(tail, item); }

  void remove(Item& item) {
    Item* const before = std::exchange(item.*previous, nullptr);
    Item* const after = std::exchange(item.*next, nullptr);
    (before ? before->*next : head) = after;
    (after ? after->*previous : tail) = before;
  }
  Item* pop_front() {
    Item* const item = head;
    if (item) remove(*item);
    return item;
  }
};
