#include "crm/FieldMapping.h"
#include "data/DataContents.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>

std::string CaptionOf(ContactField field) {
  switch (field) {
  case ContactField::Id: return "IDCo";
  case ContactField::Email: return Loc("qsDTL_fcEmail");
  case ContactField::Group: return Loc("qsCRMGroup");
  case ContactField::Comment: return Loc("qsCRMComment");
  default: return TDataContents::NameFromContent(ContactKinds[static_cast<size_t>(field)]);
  }
}

TFieldMapping TFieldMapping::ForImport(const TCustomDataList &list) {
  TFieldMapping mapping;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (!list.Fields()[column].IsOwn())
      mapping.Sources.push_back({list.getFieldCaption(column), column, list.GetFieldContent(column)});
  for (int i = 0; i < ContactFieldCount; ++i) {
    const auto field = static_cast<ContactField>(i);
    const bool isHidden = field == ContactField::Id || field == ContactField::Group;
    mapping.Fields.push_back({.Caption = CaptionOf(field),
                              .Role = field == ContactField::Email ? MatchRole::Required
                                      : isHidden                   ? MatchRole::Hidden
                                                                   : MatchRole::Optional,
                              .Kind = ContactKinds[static_cast<size_t>(i)]});
  }
  return mapping;
}

void TFieldMapping::Propose() {
  const auto normal = [](const std::string &caption) {
    std::string text = FoldText(caption);
    std::ranges::replace(text, '_', ' ');
    return text;
  };
  const auto first = [&](const auto &fits) {
    const auto found = std::ranges::find_if(Sources, fits);
    return found == Sources.end() ? -1 : static_cast<int>(found - Sources.begin());
  };
  for (TMatchField &field : Fields) {
    if (field.Role == MatchRole::Hidden) continue;
    const std::string caption = normal(field.Caption);
    int source = -1;
    if (field.Kind != ContentKind::None) // what the list takes for it, whatever else has such a name
      source = first([&](const TSourceField &other) { return other.Kind == field.Kind; });
    if (source < 0) source = first([&](const TSourceField &other) { return normal(other.Caption) == caption; });
    if (source < 0 && (field.Kind == ContentKind::Phone || field.Kind == ContentKind::Mobile)) // "Telefon (privat)"
      source = first([&](const TSourceField &other) {
        return TDataContents::FromHeader(other.Caption.substr(0, other.Caption.find('('))) == field.Kind;
      });
    if (source >= 0) field.Source = source;
  }
}

int TFieldMapping::ColumnFor(size_t field) const {
  const int source = field < Fields.size() ? Fields[field].Source : -1;
  return source < 0 ? -1 : Sources[static_cast<size_t>(source)].Column;
}

std::vector<std::string> TFieldMapping::GetListOfNeededMatchFields() const {
  std::vector<std::string> captions;
  for (const TMatchField &field : Fields)
    if (field.Role == MatchRole::Required) captions.push_back(field.Caption);
  return captions;
}

bool TFieldMapping::AllNeededFieldsAssociated() const {
  return std::ranges::none_of(
      Fields, [](const TMatchField &field) { return field.Role == MatchRole::Required && field.Source < 0; });
}
