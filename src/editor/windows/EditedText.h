// A text that a view edits. The views of the message page have the campaign's; another is given to them at their making,
// such as a signature.
#pragma once
#include <string>

class TWorkspace;

class TEditedText {
public:
  virtual ~TEditedText() = default;
  virtual std::string Get() const = 0;
  /// What was edited; it may be stored in another form.
  virtual void Set(const std::string &text) = 0;
  /// An edit has begun that Set hasn't got yet.
  virtual void Touched() {}
  /// Its pictures lie below this folder, in "Html/".
  virtual std::string Folder() const = 0;
  /// Those of others that it shows may lie below this one; empty without.
  virtual std::string SecondFolder() const { return ""; }
};

class TMessageHtml : public TEditedText {
public:
  explicit TMessageHtml(TWorkspace &workspace) : workspace_(workspace) {}
  std::string Get() const override;
  void Set(const std::string &html) override;
  void Touched() override;
  std::string Folder() const override;

protected:
  TWorkspace &workspace_;
};

class TMessageText : public TMessageHtml {
public:
  using TMessageHtml::TMessageHtml;
  std::string Get() const override;
  void Set(const std::string &text) override;
};
