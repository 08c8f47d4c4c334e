// One of the views in which the message is edited, as the commands of the page see it. The command that a person gives
// goes to the view that is shown.
#pragma once
#include "recipients/windows/FieldMenus.h"
#include <functional>
#include <string>

constexpr int PauseBeforeCommit = 700; // milliseconds after the last key

class TEditView {
public:
  virtual ~TEditView() = default;

  virtual void DoEditAction(EditItem item) = 0;
  virtual bool CanDo(EditItem item) const = 0;
  virtual void Redo() = 0;
  virtual bool CanRedo() const = 0;
  virtual void PasteTextOnly() { DoEditAction(EditItem::Paste); }
  /// A merge field or the placeholder of a conditional content, at the caret.
  virtual void InsertField(const std::string &field) = 0;
  /// What that takes the place of.
  virtual std::string ChosenHtml() const { return ""; }

  virtual bool CanFind() const { return true; }
  virtual void Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool found)> then) = 0;
  virtual void FocusView() = 0;

  /// The campaign's content may be another one now.
  virtual void ShowContent() = 0;
  /// What was edited goes into the campaign.
  virtual void Commit() {}
  /// The change of the content that is being told comes from this view, which shows it already.
  bool IsTaking() const { return isTaking_; }

protected:
  bool isTaking_ = false;
};
