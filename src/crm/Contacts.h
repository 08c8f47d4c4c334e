// Single contacts of the store: added, read, changed, deleted.
#pragma once
#include "crm/CRM.h"
#include "crm/Contact.h"
#include <optional>
#include <span>
#include <vector>

class TCrmContacts {
public:
  explicit TCrmContacts(TCRM &crm) : crm_(crm) {}

  /// Without address, group or anything else; with all values of another one, but for its address. Stored at once. None
  /// on failure.
  std::optional<int64_t> AddNewContact(std::optional<int64_t> original = {});
  /// Stands for no address. No two contacts get the same.
  static std::string GenerateEmailForNewContact(int64_t id);
  /// None when there is no such contact.
  std::optional<TCrmContact> ReadContactFromBase(int64_t id);
  /// One column. A birth date is given as people write it; what is none is refused.
  bool UpdateContactField(int64_t id, ContactField field, std::string_view value);
  /// The contact with this address, letter case aside; -1 for none.
  int64_t EmailAlreadyPresents(std::string_view address);
  /// Several contacts become the first of them, which gets this address. What it lacks comes from the others; groups,
  /// activities and campaigns of all stay, and their addresses lead to it.
  struct TSamePerson {
    std::vector<int64_t> Contacts;
    std::string Email;
  };
  bool Join(const std::vector<TSamePerson> &people);
  /// With all that hangs on them, behind the wait window.
  bool DeleteContactByListOfIDCO(std::span<const int64_t> ids);
  /// With all that is known of them that would be too much to take back.
  bool WouldGoForGood(std::span<const int64_t> ids);
  /// Contacts whose address stands for none.
  std::vector<int64_t> WithoutEmail();

private:
  void JoinOne(const TSamePerson &person);
  TCRM &crm_;
};

bool IsPlaceholderEmail(std::string_view address);

// For adding many. The texts of the contact are in the store's charset.
TStatement PrepareAddContact(TDatabase &database);
void BindContact(TStatement &add, int64_t id, const TCrmContact &contact, int64_t group);
