#include "exchange/sheets/Contacts.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "exchange/sheets/SheetRows.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Xml.h"
#include <algorithm>

namespace {

bool IsReachable(const TContact &contact) {
  const std::string *fields[] = {&contact.Email, &contact.Alias, &contact.LastName, &contact.FirstName,
                                 &contact.Company};
  return std::any_of(std::begin(fields), std::end(fields), [](const std::string *field) { return IsEmail(*field); });
}

/// When the shown name says no more than the address.
std::string AliasOf(const TContact &contact) {
  if (!contact.Alias.empty() && !EqualNoCase(contact.Alias, contact.Email)) return contact.Alias;
  const std::string name = Trim(contact.FirstName + " " + contact.LastName);
  return name.empty() ? contact.Email.substr(0, contact.Email.find('@')) : name;
}

} // namespace

TImportedList ListOfContacts(const std::vector<TContact> &contacts, const std::string &source) {
  TSheetRows rows;
  rows.SetNames({"Email", Loc("qsAlias"), Loc("qsName"), Loc("qsGivenName"), Loc("qsCompany")});
  for (const TContact &contact : contacts) {
    if (!IsReachable(contact)) continue;
    int column = 0;
    for (const std::string &value :
         {contact.Email, contact.Alias, contact.LastName, contact.FirstName, contact.Company})
      rows.Cell(column++, value);
    rows.EndRow();
  }
  TImportedList list = rows.TakeList("");
  list.Source = source;
  return list;
}

TContact VistaReadContactInfos(std::string_view xml) {
  pugi::xml_document document;
  ParseXml(xml, document);
  const pugi::xml_node root = document.document_element();
  const auto text = [&](const char *path, const char *label = "") {
    return Trim(XMLGetItem(root, path, label).text().as_string());
  };
  constexpr const char *address = "EmailAddressCollection.EmailAddress.Address";
  TContact contact{.Email = text(address, "preferred"),
                   .Alias = text("NameCollection.Name.FormattedName"),
                   .LastName = text("NameCollection.Name.FamilyName"),
                   .FirstName = text("NameCollection.Name.GivenName"),
                   .Company = text("PositionCollection.Position.Company", "Business")};
  if (contact.Email.empty()) contact.Email = text(address); // none is preferred
  if (contact.Alias.empty()) contact.Alias = Trim(contact.FirstName + " " + contact.LastName);
  return contact;
}

std::vector<TContact> VistaImportContacts(const std::string &folder) {
  std::vector<TContact> contacts;
  if (!DirectoryExists(folder)) return contacts;
  for (const std::string &file : GetFiles(folder, "*.contact")) {
    try {
      contacts.push_back(VistaReadContactInfos(ReadFile(file)));
    } catch (const EFileError &) { // it was deleted meanwhile, or belongs to somebody else
    }
  }
  return contacts;
}

std::vector<TContact> WabImport(TWinAddressBook &book) {
  std::vector<TContact> contacts;
  try {
    book.setToDefaultAddressBook();
    book.loadFile();
    for (size_t i = 0; i < book.contacts.size(); ++i) {
      book.getPropertiesOf(book.contacts[i]);
      const auto field = [&](const char *name) { return Unquote(book.Value(name)); };
      TContact contact{.Email = field("EMAIL_ADDRESS"),
                       .Alias = field("DISPLAY_NAME"),
                       .LastName = field("SURNAME"),
                       .FirstName = field("GIVEN_NAME"),
                       .Company = field("COMPANY_NAME")};
      if (!IsEmail(contact.Email)) continue;
      contact.Alias = AliasOf(contact);
      contacts.push_back(std::move(contact));
    }
  } catch (const ETovarelle &) { // those until then are worth having
  }
  return contacts;
}
