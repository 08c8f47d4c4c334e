// Fields between braces: "{Ville}" a column of the recipient list, "{$date}" a system variable, "{*name}" a
// variable of the campaign, "{ref_offer}" conditional content. Here is told which there are in a text.
#pragma once
#include "message/MessageSnapshot.h"
#include <string>
#include <string_view>
#include <vector>

enum class SystemVariable {
  Date,
  Day,
  Month,
  Year,
  DayName,
  MonthName,
  MessageId,
  MessageProof, // an id of the same kind, without its brackets
  WebCopyDataNum,
  WebCopyKey,
  CalcLng,
  ListUnsubscribe,
  CampaignName,
  Time,
  RoutingId,
  TimeHMS,
  DateYMD,
  RecipientCount,
  None
};
/// By the name behind "$", without letter case.
SystemVariable SystemVariableNamed(std::string_view name);
/// Tells something of whom the message goes to.
bool IsOfRecipient(SystemVariable variable);

/// Every text between "{" and the next "}", in order. A "{" before that begins anew.
std::vector<std::string_view> FieldsOf(std::string_view text);
/// `text` with "{}" for each column of the list: next month it may have another name.
std::string WithoutColumns(std::string_view text);
/// True for a field that varies with the recipient.
bool CheckTovarellePersoField(std::string_view field, const TMessageSnapshot &campaign);
/// Those fields of a text that vary with the recipient.
std::vector<std::string_view> MergeFieldsOf(std::string_view text, const TMessageSnapshot &campaign);

/// The references that the texts name, and those that their contents name.
std::vector<const TReference *> ReferencesIn(const std::vector<std::string_view> &texts, const TReferences &all);

/// What recipients would read as it stands: names between braces that neither the list nor the campaign knows
/// ("{Nmae}"), and names that lack a brace ("{Name", "Name}"). Texts that only some recipients read count too.
std::vector<std::string> FieldsWithoutValue(const TMessageSnapshot &campaign);
/// The names of the message's references with a content that its rules give to nobody, or with a rule whose column is
/// gone: somebody would read nothing there, or what is meant for others.
std::vector<std::string> ReferencesWithoutReaders(const TMessageSnapshot &campaign);

/// Without the characters by which the program itself marks fields of its own: pages may come from anywhere.
std::string WithoutMarks(std::string text);
/// HTML in which no field is taken apart by the looks of its name, as "{<b>Name</b>}" is: it becomes "<b>{Name}</b>".
std::string WithWholeFields(std::string_view html);

/// The text with `newName` in the fields that bear the old one. In HTML names may hold character references.
std::string RenameField(std::string_view text, std::string_view oldName, std::string_view newName, bool html);

/// Index of the first column of that caption, -1 when there is none; without letter case. "Email" is always that of
/// the addresses, which headers name so, and so is each name under which a list shows it.
int ColumnNamed(const TMessageSnapshot &campaign, std::string_view caption);
int ColumnOfContent(const TMessageSnapshot &campaign, ContentKind content);
/// What "{First name}" perhaps means: "{First_name}", a column whose name has the same letters and digits. Empty without one.
std::string LikelyField(const TMessageSnapshot &campaign, std::string_view field);
