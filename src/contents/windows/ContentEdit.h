// Edits a signature: its name, how it looks, and its text version.
#pragma once
#include "session/Signatures.h"
#include "ui/TradForm.h"

class QLineEdit;
class TContentTabs;
class TWorkspace;

class TContentEdit : public TTradForm {
  Q_OBJECT
public:
  TContentEdit(TWorkspace &workspace, const TSignature &signature);
  /// As it was confirmed.
  const TSignature &Signature() const { return signature_; }
  TContentTabs &Tabs() const { return *tabs_; }

private:
  void accept() override;
  void Refuse(const char *why);
  TWorkspace &workspace_;
  TSignature signature_;
  QLineEdit *name_;
  TContentTabs *tabs_;
};

/// True when the person confirmed it; then `signature` holds what was edited.
bool EditContent(TWorkspace &workspace, TSignature &signature);
