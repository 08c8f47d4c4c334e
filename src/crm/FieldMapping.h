// Which column of a list feeds which field of the contacts. A dialog lets the person change what is proposed here.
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
  bool operator==(const TSourceField &) const = default;
};

struct TMatchField {
  std::string Caption;
  MatchRole Role = MatchRole::Optional;
  int Source = -1; // an index of the sources; none
  ContentKind Kind = ContentKind::None;
};

struct TFieldMapping {
  std::vector<TSourceField> Sources;
  std::vector<TMatchField> Fields;

  /// A field for each column of CONTACT.
  static TFieldMapping ForImport(const TCustomDataList &list);

  /// Finds a source for each field: by what the columns hold, else by names without accents, letter case and "_". Of
  /// several that fit the first counts, as for recipients.
  void Propose();
  /// The column of the source list for a field, -1 for none.
  int ColumnFor(size_t field) const;
  /// The captions of the fields that need a source, and whether all have one.
  std::vector<std::string> GetListOfNeededMatchFields() const;
  bool AllNeededFieldsAssociated() const;
};
