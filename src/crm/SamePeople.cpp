#include "crm/SamePeople.h"
#include "crm/Contact.h"
#include "data/Folding.h"
#include "recipients/SameValues.h"
#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

namespace {

constexpr size_t MostNamesakes = 1000; // more are samples: "Max Mustermann"

std::string_view ValueOf(const TRow &contact, ContactField field) { return contact.GetField(static_cast<int>(field)); }

/// Names stand in one field or in two, with a title or without.
class TNames {
public:
  /// Lives until the next call.
  const std::string &Of(const TRow &contact) {
    words_.clear();
    for (const ContactField field : {ContactField::FirstName, ContactField::LastName})
      for (const std::string_view word : WordsOf(ValueOf(contact, field)))
        if (const std::string_view folded = Folded(word); !folded.empty()) words_.push_back(folded);
    std::ranges::sort(words_);
    name_.clear();
    for (const std::string_view word : words_) (name_ += word) += ' ';
    return name_;
  }
  /// Of the same contact.
  size_t WordCount() const { return words_.size(); }

private:
  /// Empty for a title. The same words come again and again.
  const std::string &Folded(std::string_view word) {
    const auto [known, isNew] = folded_.try_emplace(word);
    if (isNew && !IsTitle(word)) AppendFolded(known->second, word);
    return known->second;
  }
  std::unordered_map<std::string_view, std::string> folded_;
  std::vector<std::string_view> words_;
  std::string name_;
};

struct TNamed {
  size_t Name; // its hash
  TRow Contact;
  bool HasFullName;
};

/// By contact, the numbers of the lists that name him.
using TListsOfContacts = std::unordered_map<int64_t, std::vector<size_t>>;

/// What tells one from his namesakes.
class TTraits {
public:
  TTraits(const TNamed &person, const TListsOfContacts &lists)
      : Contact(person.Contact), hasFullName_(person.HasFullName),
        birthDate_(ValueOf(Contact, ContactField::BirthDate)), greeting_(ValueOf(Contact, ContactField::Greeting)),
        street_(Compared(ContactField::Address)), zip_(Compared(ContactField::Zip)),
        city_(Compared(ContactField::City)) {
    for (const ContactField field : {ContactField::Phone, ContactField::Mobile}) {
      std::string digits(ValueOf(Contact, field));
      std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
      digits.erase(0, digits.find_first_not_of('0'));
      if (constexpr size_t shortest = 6; digits.size() >= shortest) phones_.push_back(digits);
    }
    if (const auto known = lists.find(Contact.GetInteger(0)); known != lists.end()) lists_ = known->second;
  }
  TRow Contact;
  bool IsTaken = false;

  bool IsNamed() const { return !lists_.empty(); }
  bool StandsBeside(const TTraits &other) const {
    return std::ranges::find_first_of(lists_, other.lists_) != lists_.end();
  }
  enum TLikeness { None, SameHome, SameBirthDate };
  TLikeness LikenessTo(const TTraits &other) const {
    if (!birthDate_.empty() && !other.birthDate_.empty()) return birthDate_ == other.birthDate_ ? SameBirthDate : None;
    if (!hasFullName_ || !Agree(greeting_, other.greeting_)) return None; // a family
    const bool isSameStreet =
        !street_.empty() && street_ == other.street_ && Agree(zip_, other.zip_) && Agree(city_, other.city_);
    return isSameStreet || SharesPhone(other) ? SameHome : None;
  }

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
  /// With or without the code of the country.
  bool SharesPhone(const TTraits &other) const {
    return std::ranges::any_of(phones_, [&](const std::string &one) {
      return std::ranges::any_of(other.phones_,
                                 [&](const std::string &two) { return one.ends_with(two) || two.ends_with(one); });
    });
  }
  bool hasFullName_;
  std::string_view birthDate_, greeting_;
  std::string street_, zip_, city_;
  std::vector<std::string> phones_;
  std::vector<size_t> lists_; // that name him
};

/// The likest of those with his name: father and son may live in one house.
std::vector<TRow> TakeSame(TTraits &person, std::vector<TTraits> &namesakes) {
  std::vector<TTraits *> same{&person};
  for (const auto likeness : {TTraits::SameBirthDate, TTraits::SameHome}) {
    for (TTraits &other : namesakes)
      if (!other.IsTaken && &other != &person && person.LikenessTo(other) == likeness &&
          std::ranges::all_of(same,
                              [&](const TTraits *one) { return one->LikenessTo(other) && !one->StandsBeside(other); }))
        same.push_back(&other);
    if (same.size() > 1) break;
  }
  std::vector<TRow> contacts;
  for (TTraits *one : same) {
    one->IsTaken = same.size() > 1;
    contacts.push_back(one->Contact);
  }
  return contacts;
}

/// Of each name that several contacts have.
template <class TTake>
void EachNamesakes(const TDataList &contacts, const std::vector<TNamedContacts> &lists, const TTake &take) {
  TListsOfContacts listsOf; // there may be hundreds
  for (size_t list = 0; list < lists.size(); ++list)
    for (const int64_t contact : lists[list]) listsOf[contact].push_back(list);
  std::vector<TNamed> people;
  TNames names;
  for (const TRow row : contacts.Rows())
    if (const std::string &name = names.Of(row); !name.empty() && !ValueOf(row, ContactField::Email).empty())
      people.push_back({std::hash<std::string>()(name), row, names.WordCount() > 1});
  std::ranges::stable_sort(people, {}, &TNamed::Name);
  for (auto first = people.begin(), end = first; first != people.end(); first = end) {
    end = std::find_if(first, people.end(), [&](const TNamed &person) { return person.Name != first->Name; });
    if (const auto count = static_cast<size_t>(end - first); count < 2 || count > MostNamesakes) continue;
    std::vector<TTraits> namesakes;
    for (const TNamed &person : std::span(first, end)) namesakes.emplace_back(person, listsOf);
    take(namesakes);
  }
}

} // namespace

std::vector<std::vector<TRow>> FindSamePeople(const TDataList &contacts, const std::vector<TNamedContacts> &lists) {
  std::vector<std::vector<TRow>> found;
  EachNamesakes(contacts, lists, [&](std::vector<TTraits> &namesakes) {
    for (TTraits &person : namesakes)
      if (person.IsNamed() && !person.IsTaken)
        if (std::vector<TRow> same = TakeSame(person, namesakes); same.size() > 1) found.push_back(std::move(same));
  });
  return found;
}

std::vector<std::array<TRow, 2>> FindPerhapsSame(const TDataList &contacts, const std::vector<TNamedContacts> &lists) {
  std::vector<std::array<TRow, 2>> found;
  EachNamesakes(contacts, lists, [&](const std::vector<TTraits> &namesakes) {
    const TTraits &one = namesakes.front(), &other = namesakes.back();
    if (namesakes.size() != 2 || one.IsNamed() == other.IsNamed() || !one.IsPerhaps(other)) return;
    found.push_back(one.IsNamed() ? std::array{other.Contact, one.Contact} : std::array{one.Contact, other.Contact});
  });
  return found;
}
