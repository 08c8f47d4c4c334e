// The signatures of the installation, which campaigns name by id. A line end in their texts is "\n".
//
// "Signatures.ini", UTF-8: a section for each id with Name, Html and Text, where "\n" stands for a line end and
// "\\" for "\".
#pragma once
#include "shared/SharedItems.h"
#include <string>
#include <string_view>
#include <vector>

struct TSignature {
  std::string Id, Name, Html, Text;
  bool operator==(const TSignature &) const = default;
};

class TSignatures : public TSharedItems<TSignature> {
public:
  /// Their pictures lie below it, in "Html/Included/": all campaigns show them.
  static std::string PicturesFolder(const std::string &applicationData) { return applicationData + "Signatures/"; }

  /// Throws EFileError.
  void LoadSignatures(const std::string &applicationData);
  /// Throws EFileError, and EAbort as TSharedItems does.
  void SaveSignatures(const std::string &applicationData, TAsk *ask = nullptr);

  const std::vector<TSignature> &Items() const { return items_; }
  /// The new id; empty when a signature has that name already.
  std::string AddSignature(std::string_view name, std::string_view html, std::string_view text);
  bool ReplaceAndRenameSignature(std::string_view id, std::string_view html, std::string_view text,
                                 std::string_view name);
  bool DeleteSignature(std::string_view id);
  bool SignatureExists(std::string_view id) const { return GetSignatureInfos(id) != nullptr; }
  const TSignature *GetSignatureInfos(std::string_view id) const;
  /// Letter case doesn't count; empty when there is none.
  std::string GetSignatureIDByName(std::string_view name) const;

private:
  TItems &Own() override { return items_; }
  bool Read(const std::string &file, TItems &items) override;
  void Write(const std::string &file) override;
  std::string KeyOf(const TSignature &signature) const override { return signature.Id; }
  std::string NameOf(const TSignature &signature) const override { return signature.Name; }
  bool IsSame(const TSignature &one, const TSignature &other) const override { return one == other; }
  void SetFreeKey(TSignature &signature, const TItems &taken) const override;
  TItems items_;
};
