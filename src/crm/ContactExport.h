// Contacts as a list of recipients: greetings as texts, several groups as "A | B", and nobody without address.
#pragma once
#include "crm/Contact.h"
#include "crm/Groups.h"
#include "data/DataList.h"
#include <span>

/// `contacts` are rows of the contacts' table, `fields` the columns that the list gets, with the address always.
TDataList RecipientsFromContacts(std::span<const TRow> contacts, std::span<const ContactField> fields,
                                 TCrmGroups &groups);

/// `people` join those of `list`, which may be in another language: greetings and birthdays get the words and the form that
/// the list has already.
void WriteAs(const TDataList &list, TDataList &people);
