/*
 * Remembers since when a contact's values hold and which addresses led to whom, so that old lists
 * can be judged by their age. Writers take the present address and its moment from the store, so
 * they have to run before either is overwritten or deleted. TFormerAddresses reads all terms once
 * and then answers from memory.
 */
#include "crm/ContactMemory.h"
#include "crm/Contacts.h"
#include "crm/CrmTexts.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include <algorithm>
#include <atomic>

static std::atomic<int64_t> difference = 0;

// With the folder's clock 5 seconds ahead, the difference is 5000, and MomentNow adds it to the
// own clock. Until this has run it is 0.
void UseClockOf(const std::string &folder) {
  difference = UTCTimeIn(folder).Milliseconds() - UTCTimeNow().Milliseconds();
}

int64_t MomentNow() { return UTCTimeNow().Milliseconds() + difference; }

namespace {

// Writing and looking up both go through here; another form of the address would leave the stored
// digests unfindable.
std::string DigestOf(std::string_view address) { return lowercaseStringToMd5(CorrectEmail(address)); }

/// `owner` is whom the address leads to from now on.
class TKeepAddress {
public:
  explicit TKeepAddress(TDatabase &database)
      : since_(database), add_(database.Prepare("INSERT INTO ANCIENNE(Cle, IDCo, Depuis, Fin) VALUES(?, ?, ?, ?)")) {}
  void Run(int64_t contact, std::string_view stored, int64_t owner) {
    const std::string address = FromCrm(stored);
    if (!IsPlaceholderEmail(address))
      add_.Run(DigestOf(address), owner, since_.Read(contact).Of(ContactField::Email), now_);
  }

private:
  TKnownSince since_;
  TStatement add_;
  // One moment for all that this object keeps: contacts deleted together end together.
  const int64_t now_ = MomentNow();
};

} // namespace

TKnownSince::TKnownSince(TDatabase &database)
    : set_(database.Prepare("INSERT OR REPLACE INTO SAVOIR(IDCo, Champ, Depuis) VALUES(?, ?, ?)")),
      read_(database.Prepare("SELECT Champ, Depuis FROM SAVOIR WHERE IDCo = ?")) {}

// With 1000 for Id and 0 for Email, Email gives 1000; 0 comes out when neither is known.
int64_t TKnownSince::TMoments::Of(ContactField field) const {
  const int64_t own = Own[static_cast<size_t>(field)];
  return own ? own : Own[static_cast<size_t>(ContactField::Id)];
}

TKnownSince::TMoments TKnownSince::Read(int64_t contact) {
  TMoments moments;
  // Column numbers out of range are skipped, negative ones too, as the cast makes them huge.
  for (bool more = read_.Run(contact); more; more = read_.Next())
    if (const auto field = static_cast<size_t>(read_.Number(0)); field < moments.Own.size())
      moments.Own[field] = read_.Number(1);
  return moments;
}

void KeepFormerAddress(TDatabase &database, int64_t contact, int64_t owner) {
  TStatement read = database.Prepare("SELECT Email FROM CONTACT WHERE IDCo = ?");
  if (read.Run(contact)) TKeepAddress(database).Run(contact, read.Text(0), owner);
}

void DeleteChosenContacts(TDatabase &database) {
  constexpr int64_t nobody = -1;
  // Addresses given up long ago end only now, so a list from before the deletion finds the person
  // deleted under those as well.
  database.Prepare("UPDATE ANCIENNE SET IDCo = ?, Fin = ? WHERE IDCo IN (SELECT Id FROM temp.Chosen)")
      .Run(nobody, MomentNow());
  TKeepAddress keep(database);
  TStatement read = database.Prepare("SELECT IDCo, Email FROM CONTACT WHERE IDCo IN (SELECT Id FROM temp.Chosen)");
  for (bool more = read.Run(); more; more = read.Next()) keep.Run(read.Number(0), read.Text(1), nobody);
  // Only now, since keep reads the addresses from CONTACT and their moments from SAVOIR.
  for (const char *table : {"ACTIVITE", "CAMPAGNEASS", "CONGROU", "SAVOIR", "CONTACT"})
    database.Execute(std::string("DELETE FROM ") + table + " WHERE IDCo IN (SELECT Id FROM temp.Chosen)");
}

TFormerAddresses::TFormerAddresses(TDatabase &database) {
  TStatement all = database.Prepare("SELECT Cle, IDCo, Depuis, Fin FROM ANCIENNE");
  for (bool more = all.Run(); more; more = all.Next())
    terms_.emplace(all.Text(0), TTerm{all.Number(1), all.Number(2), all.Number(3)});
}

// A term holds from its start until just before its end, and goes before the present owner. If A
// had the address from 100 to 200 and B has it now, a list of 150 means A, one of 200 means B.
TFormerAddresses::TOwner TFormerAddresses::OwnerOf(std::string_view address, int64_t moment, int64_t present) const {
  if (terms_.empty()) return {present};
  const auto [begin, end] = terms_.equal_range(DigestOf(address));
  const TTerm *last = nullptr;
  bool wasDeleted = false;
  for (auto at = begin; at != end; ++at) {
    const TTerm &term = at->second;
    if (term.Contact < 0) wasDeleted |= moment < term.Until;
    else if (term.From <= moment && moment < term.Until) return {term.Contact};
    else if (!last || last->Until < term.Until) last = &term;
  }
  if (present >= 0) return {present};
  // Nobody has the address now: the owner whose term ended last gets it, even if another one was
  // deleted. With an end at 200, a list of 250 is outdated, one of 50 isn't.
  if (last) return {last->Contact, false, last->Until <= moment};
  return {-1, wasDeleted};
}
