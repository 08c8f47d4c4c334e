// One contact as the store keeps it: a text for each column of CONTACT, in the order of the table.
#pragma once
#include "data/ContentKind.h"
#include <array>
#include <string>

enum class ContactField {
  Id,
  Email,
  LastName,
  FirstName,
  Greeting,  // a code, see GreetingCodes.h
  BirthDate, // a stamp with the time 0000
  Address,
  ExtraAddress,
  Zip,
  City,
  Country,
  Phone,
  Fax,
  Mobile,
  Company,
  Group, // an id, TCRM::NoGroup or TCRM::SeveralGroups
  Comment
};
constexpr int ContactFieldCount = 17;
constexpr std::array<const char *, ContactFieldCount> ContactColumns = {
    "IDCo",  "Email", "Nom",       "Prenom", "Civilite", "DateNaissance", "Adresse", "Adresse2",   "CP",
    "Ville", "Pays",  "Telephone", "Fax",    "Mobile",   "Societe",       "IDGr",    "Commentaire"};
/// What lists call the same.
constexpr std::array<ContentKind, ContactFieldCount> ContactKinds = {
    ContentKind::CrmContactId, ContentKind::Email,     ContentKind::LastName, ContentKind::FirstName,
    ContentKind::Greeting,     ContentKind::BirthDate, ContentKind::Address,  ContentKind::ExtraAddress,
    ContentKind::Zip,          ContentKind::City,      ContentKind::Country,  ContentKind::Phone,
    ContentKind::Fax,          ContentKind::Mobile,    ContentKind::Company,  ContentKind::CrmGroup,
    ContentKind::Comments};
/// The name that people read.
std::string CaptionOf(ContactField field);

class TCrmContact : public std::array<std::string, ContactFieldCount> {
public:
  using std::array<std::string, ContactFieldCount>::operator[];
  std::string &operator[](ContactField field) { return (*this)[static_cast<size_t>(field)]; }
  const std::string &operator[](ContactField field) const { return (*this)[static_cast<size_t>(field)]; }
};
