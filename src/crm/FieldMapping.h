// Which column feeds which field when people move between the store and a list. A dialog lets the person change what is
// proposed here.
#pragma once
#include "crm/Contact.h"
#include "data/CustomDataList.h"
#include <string>
#include <vector>

enum class MatchRole { Required, Hidden, Optional };

struct TSourceField {
  std::string Caption;
  int Column = -1; // in its list
  ContentKind Kind = ContentKind::None;
};

struct TMatchField {
  std::string Caption;
  MatchRole Role = MatchRole::Optional;
  int Source = -1;    // an index of the sources; none
  bool Added = false; // by the person, in the dialog
  ContentKind Kind = ContentKind::None;
  int Column = -1; // in the list that gets the people
};

struct TFieldMapping {
  std::vector<TSourceField> Sources;
  std::vector<TMatchField> Fields;

  /// A list into the store: a field for each column of CONTACT.
  static TFieldMapping ForImport(const TCustomDataList &list);
  /// Contacts into a list.
  static TFieldMapping ForExport(const TCustomDataList &contacts, const TCustomDataList &target);

  /// AutoMatchingSourceToTargetFields: by names without accents, letter case and "_", else by what the columns hold.
  void Propose();
  /// The column of the source list for a field, -1 for none.
  int ColumnFor(size_t field) const;
  /// The captions of the fields that need a source, and whether all have one.
  std::vector<std::string> GetListOfNeededMatchFields() const;
  bool AllNeededFieldsAssociated() const;
};

/// Columns that the program keeps for sending and tracking aren't people's data.
bool IsColumnOfSending(ContentKind kind);
