/*
 * Checks header addresses in two stages. The constructor sorts the address fields by whether their
 * template is static. Static ones are checked once by CheckHeaderEmails, the others by
 * CheckHeaderSubst with the values of each recipient.
 */
#include "sending/HeaderChecks.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

// In bytes, for the whole rendered value with its name; exactly 254 still passes.
constexpr size_t LongestValue = 254;
constexpr HeaderKind AddressHeaders[] = {HeaderKind::To, HeaderKind::ReplyTo, HeaderKind::Cc, HeaderKind::Confirmation,
                                         HeaderKind::From};

/// A header without name and address isn't written.
bool IsWritten(HeaderKind header, std::string_view value) {
  // From counts even when it is empty, so it is still checked.
  return header == HeaderKind::From || (!TrimView(value).empty() && TrimView(value) != "<>");
}

} // namespace

THeaderChecks::THeaderChecks(const TMessageSnapshot &message) : context_(message) {
  for (const auto &[name, value] : message.HeaderLines) {
    const auto header = static_cast<HeaderKind>(HeaderIndex(name));
    // Done before other headers are skipped, so a reference in any header line is noticed.
    for (const std::string_view field : FieldsOf(value))
      hasReference_ |= message.References && message.References->GetReferenceWithID(field);
    if (std::find(std::begin(AddressHeaders), std::end(AddressHeaders), header) == std::end(AddressHeaders)) continue;
    if (!IsWritten(header, value)) continue;
    TTemplate text(value, context_, TextForm::Header);
    (text.IsStatic() ? fields_ : personal_).push_back({header, value, std::move(text)});
  }
}

std::optional<THeaderChecks::TFault> THeaderChecks::CheckHeaderEmails() const {
  // The order of AddressHeaders decides which fault is told first, not the order in the message.
  for (const HeaderKind header : AddressHeaders)
    for (const TField &field : fields_) {
      if (field.header != header) continue;
      const std::string address = ExtractEmailAddress(field.value);
      int position = 0;
      const EmailError error = FindEmailError(address, &position);
      if (error != EmailError::None) return TFault{header, address, error, position};
    }
  return std::nullopt;
}

// Stops at the first field at fault; length is tested before the address.
THeaderChecks::RowFault THeaderChecks::CheckHeaderSubst(const TRecipient &recipient) const {
  for (const TField &field : personal_) {
    const std::string value = field.text.Render(&recipient);
    if (value.size() > LongestValue) return RowFault::TooLong;
    if (!IsEmail(ExtractEmailAddress(value))) return RowFault::BadAddress;
  }
  return RowFault::None;
}
