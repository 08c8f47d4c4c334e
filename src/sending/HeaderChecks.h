// Whether the addresses in the header of a message are such that servers take them, once for the campaign and then
// for each recipient whose fields fill them.
#pragma once
#include "message/HeaderFolding.h"
#include "message/Template.h"
#include "shared/Emails.h"
#include <optional>
#include <string>
#include <vector>

class THeaderChecks {
public:
  /// The snapshot must outlive it.
  explicit THeaderChecks(const TMessageSnapshot &message);
  THeaderChecks(const THeaderChecks &) = delete;

  struct TFault {
    HeaderKind Header;
    std::string Value;
    EmailError Error;
    int Position; // characters from 1
  };
  /// The first address without a field that is none.
  std::optional<TFault> CheckHeaderEmails() const;

  enum class RowFault { None, TooLong, BadAddress };
  /// With the recipient's values.
  RowFault CheckHeaderSubst(const TRecipient &recipient) const;

  /// A conditional content stands in a header field.
  bool HasReference() const { return hasReference_; }

private:
  struct TField {
    HeaderKind header;
    std::string value;
    TTemplate text;
  };
  TTemplateContext context_;
  std::vector<TField> fields_, personal_;
  bool hasReference_ = false;
};
