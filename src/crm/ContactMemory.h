// What the store knows since when, so that an old list brings nothing back: a value that was corrected later stays, an
// address that somebody had leads to that person, and who was deleted stays away. Moments are milliseconds of UTC.
//
//   SAVOIR    since when a column of a contact has its value; column 0 is the contact itself, for all columns without a
//             row of their own. An address has one when a person has typed it or has said whose it is
//   ANCIENNE  addresses that contacts don't have any more, as digests: of whom, from when until when. The contact -1
//             was deleted, and of it nothing else is kept
#pragma once
#include "crm/CRM.h"
#include "crm/Contact.h"
#include <array>
#include <unordered_map>

int64_t MomentNow();
/// Colleagues' clocks differ: from now on that of the folder holds.
void UseClockOf(const std::string &folder);

/// Since when the values of a contact are known. Throws ETovarelle.
class TKnownSince {
public:
  explicit TKnownSince(TDatabase &database);
  void Set(int64_t contact, ContactField field, int64_t moment) {
    set_.Run(contact, static_cast<int64_t>(field), moment);
  }
  struct TMoments {
    std::array<int64_t, ContactFieldCount> Own{}; // 0: none
    int64_t Of(ContactField field) const;
    bool HasOwn(ContactField field) const { return Own[static_cast<size_t>(field)] > 0; }
  };
  TMoments Read(int64_t contact);

private:
  TStatement set_, read_;
};

/// Before the contact gets another address, or becomes part of `owner`.
void KeepFormerAddress(TDatabase &database, int64_t contact, int64_t owner);
/// Those in temp.Chosen, with all that hangs on them.
void DeleteChosenContacts(TDatabase &database);

/// Who had which address.
class TFormerAddresses {
public:
  explicit TFormerAddresses(TDatabase &database);
  struct TOwner {
    int64_t Contact = -1; // nobody yet
    bool WasDeleted = false;
    bool IsOutdated = false; // the list is newer than the address, but its maker didn't know
  };
  /// Whom a list means that got its people at this moment. `present` is who has the address now, -1 for nobody.
  TOwner OwnerOf(std::string_view address, int64_t moment, int64_t present) const;
  bool IsEmpty() const { return terms_.empty(); }
  /// The digests, by which results name people, too, and whom they lead to.
  template <class TTake> void Each(const TTake &take) const {
    for (const auto &[key, term] : terms_)
      if (term.Contact >= 0) take(key, term.Contact);
  }

private:
  struct TTerm {
    int64_t Contact, From, Until;
  };
  std::unordered_multimap<std::string, TTerm> terms_;
};
