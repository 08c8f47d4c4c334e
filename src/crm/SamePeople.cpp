/*
 * Finds contacts that are probably one person. Comparing everybody with everybody would take too
 * long, so EachAlike sorts contacts by a shared hash and compares only those with the same one.
 * FindSamePeople does this twice: by full name, then by telephone or by first name and birthday,
 * which finds people whose surname has changed. Who was joined in the first pass stays out of the
 * second. TakeSame builds the groups, which start from a contact that a list names.
 * FindPerhapsSame uses names alone and reports pairs with weaker evidence.
 */
#include "crm/SamePeople.h"
#include "crm/Contact.h"
#include "recipients/NameForms.h"
#include "recipients/SameValues.h"
#include <algorithm>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr size_t MostNamesakes = 1000; // more are samples: "Max Mustermann"
constexpr size_t MostInHousehold = 5;  // more share the telephone of a company

std::string_view ValueOf(const TRow &contact, ContactField field) { return contact.GetField(static_cast<int>(field)); }

/// Names stand in one field or in two, with a title or without.
class TNames {
public:
  /// Lives until the next call.
  const std::string &Of(const TRow &contact) {
    words_.clear();
    for (const ContactField field : {ContactField::FirstName, ContactField::LastName}) {
      const std::vector<std::string_view> all = WordsOf(ValueOf(contact, field));
      // A word is dropped when it is a title by itself or together with the word after it. That
      // next word is then judged on its own.
      for (size_t i = 0; i < all.size(); ++i)
        if (const std::string_view folded = Folded(all[i]);
            !folded.empty() && !(i + 1 < all.size() && IsTitle(all[i], all[i + 1])))
          words_.push_back(folded);
    }
    name_.clear();
    for (const std::string_view word : words_) name_ += word;
    name_ = InOneWord({name_}); // "Marie-Luise" is "Marieluise"
    return name_;
  }
  /// Of the same contact.
  size_t WordCount() const { return words_.size(); }

private:
  /// Empty for a title. The same words come again and again.
  const std::string &Folded(std::string_view word) {
    const auto [known, isNew] = folded_.try_emplace(word);
    if (isNew && !IsTitle(word)) AppendCompared(known->second, word);
    return known->second;
  }
  // The strings stay in place when the map grows, so the views in words_ remain valid. The keys
  // are views of the contacts' fields, so the contacts must outlive this object.
  std::unordered_map<std::string_view, std::string> folded_;
  std::vector<std::string_view> words_;
  std::string name_;
};

// ByName sets both hashes alike. ByTraits changes only Shared, so LikenessTo can still tell
// whether the full names agree.
struct TNamed {
  size_t Shared, Name; // hashes: of what others may have, too, and of all his names
  TRow Contact;
  bool HasFullName;
};

/// Without the zeros before it. Empty for what is none.
std::string PhoneOf(const TRow &contact, ContactField field) {
  // ByTraits takes the last 6 digits, and with a shorter number its subtraction would wrap below
  // zero.
  constexpr size_t shortest = 6;
  std::string digits(ValueOf(contact, field));
  std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
  // "0049 171 23456" becomes "4917123456" and "0171 23456" becomes "17123456". With no digits or
  // nothing but zeros, the search gives npos and erase empties the text.
  digits.erase(0, digits.find_first_not_of('0'));
  return digits.size() < shortest ? "" : digits;
}

TNameParts PartsOf(const TRow &contact) {
  return NameParts(ValueOf(contact, ContactField::FirstName), ValueOf(contact, ContactField::LastName));
}

/// By contact, the numbers of the lists that name him.
using TListsOfContacts = std::unordered_map<int64_t, std::vector<size_t>>;

/// What tells one from his namesakes.
class TTraits {
public:
  TTraits(const TNamed &person, const TListsOfContacts &lists)
      : Contact(person.Contact), name_(person.Name), hasFullName_(person.HasFullName),
        birthDate_(ValueOf(Contact, ContactField::BirthDate)), greeting_(ValueOf(Contact, ContactField::Greeting)),
        street_(Compared(ContactField::Address)), zip_(Compared(ContactField::Zip)),
        city_(Compared(ContactField::City)) {
    for (const ContactField field : {ContactField::Phone, ContactField::Mobile})
      if (std::string phone = PhoneOf(Contact, field); !phone.empty()) phones_.push_back(std::move(phone));
    if (const auto known = lists.find(Contact.GetInteger(0)); known != lists.end()) lists_ = known->second;
  }
  // Must be declared before the fields below, which are initialised from it: members are
  // initialised in the order of their declaration.
  TRow Contact;
  bool IsTaken = false;

  bool IsNamed() const { return !lists_.empty(); }
  // A list that names both contacts tells them apart as two people, so TakeSame doesn't join them.
  bool StandsBeside(const TTraits &other) const {
    return std::ranges::find_first_of(lists_, other.lists_) != lists_.end();
  }
  // None is 0, so a likeness can also be tested like a bool.
  enum TLikeness { None, Renamed, SameHome, SameBirthDate };
  // The tests go from strong to weak. With different names only Renamed is possible. Two known
  // birth dates decide alone, whatever the address says. Only when one of them is missing do the
  // street or a telephone count, and then only for a full name and greetings that don't differ.
  TLikeness LikenessTo(const TTraits &other) const {
    if (name_ != other.name_) return IsRenamed(other) ? Renamed : None;
    if (!birthDate_.empty() && !other.birthDate_.empty()) return birthDate_ == other.birthDate_ ? SameBirthDate : None;
    if (!hasFullName_ || !Agree(greeting_, other.greeting_)) return None; // a family
    const bool isSameStreet =
        !street_.empty() && street_ == other.street_ && Agree(zip_, other.zip_) && Agree(city_, other.city_);
    return isSameStreet || SharesPhone(other) ? SameHome : None;
  }

  // Zip or city must really match, while the other values only must not contradict each other. If
  // both have a telephone, it would have matched in LikenessTo or speaks against them. Names
  // aren't compared here: the caller passes only contacts with the same name hash.
  bool IsPerhaps(const TTraits &other) const {
    const bool isSameTown = (!zip_.empty() && zip_ == other.zip_) || (!city_.empty() && city_ == other.city_);
    return hasFullName_ && isSameTown && Agree(zip_, other.zip_) && Agree(city_, other.city_) &&
           Agree(street_, other.street_) && Agree(birthDate_, other.birthDate_) && Agree(greeting_, other.greeting_) &&
           (phones_.empty() || other.phones_.empty()) && !LikenessTo(other);
  }

private:
  std::string Compared(ContactField field) const {
    std::string compared;
    AppendCompared(compared, ValueOf(Contact, field));
    return compared;
  }
  /// What isn't known says nothing.
  static bool Agree(std::string_view one, std::string_view other) {
    return one.empty() || other.empty() || one == other;
  }
  /// Who marries keeps the first name, and a telephone or the birthday. Of 100,000 people some share both of these by chance.
  bool IsRenamed(const TTraits &other) const {
    if (!Agree(birthDate_, other.birthDate_)) return false;
    const auto shareName = [&](std::string_view TNameParts::*part) {
      return HaveWordInCommon(NameWords({PartsOf(Contact).*part}), NameWords({PartsOf(other.Contact).*part}));
    };
    // Agree lets a missing date pass, so both must be known here; after the test above they are
    // then equal. A shared telephone needs only a first name in common, but a shared birthday also
    // needs the same zip or a word of the last name.
    const bool isSameDay = !birthDate_.empty() && !other.birthDate_.empty();
    return (SharesPhone(other) ||
            (isSameDay && ((!zip_.empty() && zip_ == other.zip_) || shareName(&TNameParts::Last)))) &&
           shareName(&TNameParts::First);
  }
  /// With or without the code of the country.
  bool SharesPhone(const TTraits &other) const {
    // PhoneOf has removed leading zeros, so "4917123456" ends with "17123456" and the two count as
    // one number.
    return std::ranges::any_of(phones_, [&](const std::string &one) {
      return std::ranges::any_of(other.phones_,
                                 [&](const std::string &two) { return one.ends_with(two) || two.ends_with(one); });
    });
  }
  size_t name_;
  bool hasFullName_;
  std::string_view birthDate_, greeting_;
  std::string street_, zip_, city_;
  std::vector<std::string> phones_;
  std::vector<size_t> lists_; // that name him
};

/// The likest of those with his name: father and son may live in one house.
std::vector<TRow> TakeSame(TTraits &person, std::vector<TTraits> &namesakes) {
  std::vector<TTraits *> same{&person};
  // The strongest kind of likeness that finds anybody ends the search, so someone with the same
  // birthday keeps out those who merely share the home. A newcomer must be like everyone already
  // in the group, not just like the first person, and no list may name him beside one of them.
  for (const auto likeness : {TTraits::SameBirthDate, TTraits::SameHome, TTraits::Renamed}) {
    for (TTraits &other : namesakes)
      if (!other.IsTaken && &other != &person && person.LikenessTo(other) == likeness &&
          std::ranges::all_of(same,
                              [&](const TTraits *one) { return one->LikenessTo(other) && !one->StandsBeside(other); }))
        same.push_back(&other);
    if (same.size() > 1) break;
  }
  std::vector<TRow> contacts;
  for (TTraits *one : same) {
    // A person who found nobody stays free, so that another can still take him.
    one->IsTaken = same.size() > 1;
    contacts.push_back(one->Contact);
  }
  return contacts;
}

TListsOfContacts ListsOf(const std::vector<TNamedContacts> &lists) {
  TListsOfContacts listsOf; // there may be hundreds
  for (size_t list = 0; list < lists.size(); ++list)
    for (const int64_t contact : lists[list]) listsOf[contact].push_back(list);
  return listsOf;
}

std::vector<TNamed> ByName(const TDataList &contacts) {
  std::vector<TNamed> people;
  TNames names;
  // Contacts without a usable name or an e-mail address are left out of both passes, as ByTraits
  // starts from this result.
  for (const TRow row : contacts.Rows())
    if (const std::string &name = names.Of(row); !name.empty() && !ValueOf(row, ContactField::Email).empty()) {
      const size_t hash = std::hash<std::string>()(name);
      people.push_back({hash, hash, row, names.WordCount() > 1});
    }
  return people;
}

/// The same people, by what stays with somebody who marries.
std::vector<TNamed> ByTraits(const std::vector<TNamed> &people) {
  constexpr size_t compared = 6; // digits: some write the code of the country or town
  std::vector<TNamed> found;
  for (TNamed person : people) {
    // A set, because a number entered as both telephone and mobile would otherwise put the contact
    // into one bunch twice, where he would look like two people.
    std::set<std::string> traits;
    for (const ContactField field : {ContactField::Phone, ContactField::Mobile})
      if (const std::string phone = PhoneOf(person.Contact, field); !phone.empty())
        traits.insert(phone.substr(phone.size() - compared));
    // The tab keeps these traits apart from the telephones, which consist of digits alone. Each
    // word of the first name makes a trait of its own, so one word in common is enough to meet.
    if (const std::string_view birthDate = ValueOf(person.Contact, ContactField::BirthDate); !birthDate.empty())
      for (const std::string &name : NameWords({PartsOf(person.Contact).First}))
        traits.insert(name + "\t" + std::string(birthDate));
    for (const std::string &trait : traits) {
      person.Shared = std::hash<std::string>()(trait);
      found.push_back(person);
    }
  }
  return found;
}

/// Those who share something, unless more than `most` do.
template <class TTake>
void EachAlike(std::vector<TNamed> people, size_t most, const TListsOfContacts &lists, const TTake &take) {
  // Equal hashes must be neighbours for the search below. A stable sort keeps the contacts of a
  // bunch in their given order, and TakeSame depends on it for who joins first.
  std::ranges::stable_sort(people, {}, &TNamed::Shared);
  for (auto first = people.begin(), end = first; first != people.end(); first = end) {
    end = std::find_if(first, people.end(), [&](const TNamed &person) { return person.Shared != first->Shared; });
    // A bunch that is too large is skipped whole, not cut down, which also bounds the comparisons
    // in pairs.
    if (const auto count = static_cast<size_t>(end - first); count < 2 || count > most) continue;
    std::vector<TTraits> alike;
    for (const TNamed &person : std::span(first, end)) alike.emplace_back(person, lists);
    take(alike);
  }
}

} // namespace

std::vector<std::vector<TRow>> FindSamePeople(const TDataList &contacts, const std::vector<TNamedContacts> &lists) {
  std::vector<std::vector<TRow>> found;
  std::unordered_set<int> taken;
  const auto take = [&](std::vector<TTraits> &alike) {
    // A contact can be in several bunches, and each bunch gets new TTraits, so the row's id
    // carries over who was taken.
    for (TTraits &person : alike) person.IsTaken = taken.contains(person.Contact.Id());
    // Contacts that no list names can join a group but never start one.
    for (TTraits &person : alike)
      if (person.IsNamed() && !person.IsTaken)
        if (std::vector<TRow> same = TakeSame(person, alike); same.size() > 1) {
          for (const TRow &row : same) taken.insert(row.Id());
          found.push_back(std::move(same));
        }
  };
  const TListsOfContacts listsOf = ListsOf(lists);
  const std::vector<TNamed> people = ByName(contacts);
  EachAlike(people, MostNamesakes, listsOf, take);
  EachAlike(ByTraits(people), MostInHousehold, listsOf, take);
  return found;
}

std::vector<std::array<TRow, 2>> FindPerhapsSame(const TDataList &contacts, const std::vector<TNamedContacts> &lists) {
  std::vector<std::array<TRow, 2>> found;
  EachAlike(ByName(contacts), MostNamesakes, ListsOf(lists), [&](const std::vector<TTraits> &namesakes) {
    // EachAlike passes at least two, so both ends exist. They are the whole bunch only when the
    // size is 2, which the next line checks: with a third namesake nothing is reported.
    const TTraits &one = namesakes.front(), &other = namesakes.back();
    if (namesakes.size() != 2 || one.IsNamed() == other.IsNamed() || !one.IsPerhaps(other)) return;
    // The contact that no list names always comes first in the pair.
    found.push_back(one.IsNamed() ? std::array{other.Contact, one.Contact} : std::array{one.Contact, other.Contact});
  });
  return found;
}
