/*
 * Keeps signatures in memory and turns them into sections of an ini file and back. Loading and
 * saving go through the base class, which is given Read and Write for the file format; additions,
 * changes and deletions touch only the list until SaveSignatures is called. ToLine and FromLine
 * must stay exact opposites, as an ini value has to fit on one line.
 */
#include "session/Signatures.h"
#include "session/CampaignIds.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *signaturesFile = "Signatures.ini";

// Backslashes are doubled first, else the one in the "\n" mark would be doubled, too. A backslash
// followed by a line end thus becomes three backslashes and an n.
std::string ToLine(std::string_view text) {
  return Replace(Replace(Replace(text, "\\", "\\\\"), "\r\n", "\n"), "\n", "\\n");
}

// Goes from left to right in one pass, so two backslashes and an n give a backslash and an n, not
// a line end. A single backslash at the very end stays.
std::string FromLine(std::string_view line) {
  std::string text;
  for (size_t i = 0; i < line.size(); ++i) {
    const bool escaped = line[i] == '\\' && i + 1 < line.size();
    if (escaped) ++i;
    text += escaped && line[i] == 'n' ? '\n' : line[i];
  }
  return text;
}

} // namespace

// Fills `items` and leaves the own list alone, so that the base class can compare the two.
bool TSignatures::Read(const std::string &file, TItems &items) {
  const TIni ini = TIni::FromFile(file);
  for (const std::string &id : ini.Sections())
    items.push_back({id, FromLine(ini.ReadString(id, "Name")), FromLine(ini.ReadString(id, "Html")),
                     FromLine(ini.ReadString(id, "Text"))});
  return true;
}

void TSignatures::Write(const std::string &file) {
  // Starts from an empty ini, so the sections of deleted signatures vanish from the file.
  TIni ini;
  for (const TSignature &signature : items_) {
    ini.WriteString(signature.Id, "Name", ToLine(signature.Name));
    ini.WriteString(signature.Id, "Html", ToLine(signature.Html));
    ini.WriteString(signature.Id, "Text", ToLine(signature.Text));
  }
  ini.SaveTo(file);
}

void TSignatures::SetFreeKey(TSignature &signature, const TItems &) const { signature.Id = NewItemId(); }

void TSignatures::LoadSignatures(const std::string &applicationData) { Open(applicationData + signaturesFile); }

void TSignatures::SaveSignatures(const std::string &applicationData, TAsk *ask) {
  Store(applicationData + signaturesFile, ask);
}

std::string TSignatures::AddSignature(std::string_view name, std::string_view html, std::string_view text) {
  TakeOthers(); // their names are taken
  if (!GetSignatureIDByName(name).empty()) return "";
  const std::string id = NewItemId();
  items_.push_back({id, std::string(name), std::string(html), std::string(text)});
  return id;
}

bool TSignatures::ReplaceAndRenameSignature(std::string_view id, std::string_view html, std::string_view text,
                                            std::string_view name) {
  // The cast only lifts the const of the lookup, as the list itself can be changed here. The new
  // value is complete before it is assigned, so the arguments may point into the old texts.
  auto *signature = const_cast<TSignature *>(GetSignatureInfos(id));
  if (!signature) return false;
  *signature = {signature->Id, std::string(name), std::string(html), std::string(text)};
  return true;
}

bool TSignatures::DeleteSignature(std::string_view id) {
  return std::erase_if(items_, [&](const TSignature &signature) { return signature.Id == id; }) > 0;
}

// The pointer leads into the list and holds only until signatures are added or removed.
const TSignature *TSignatures::GetSignatureInfos(std::string_view id) const {
  const auto found =
      std::find_if(items_.begin(), items_.end(), [&](const TSignature &signature) { return signature.Id == id; });
  return found == items_.end() ? nullptr : &*found;
}

std::string TSignatures::GetSignatureIDByName(std::string_view name) const {
  for (const TSignature &signature : items_)
    if (EqualNoCase(signature.Name, name)) return signature.Id;
  return "";
}
