// Takes the message out of the program: its HTML as a page or as one of the user's templates, its text version as a file.
// Asks where, tells the end, and leaves what is there until the new files are whole.
#pragma once
#include <functional>
#include <string>

class TSession;

class TMessageExport {
public:
  explicit TMessageExport(TSession &session) : session_(session) {}

  void HtmlToFile();
  /// "My Templates/<name>/<name>.html", with the pictures in "Files/", and with its texts for some as a campaign keeps them.
  void HtmlToTemplates();
  void TextToFile();

  /// Draws the picture by which the gallery shows the user's templates, when they have none yet.
  std::function<void(const std::string &path)> WriteIcon;

private:
  /// Empty when the person gave up.
  std::string AskTemplateName(const std::string &templates);
  bool Write(const std::string &path, const std::function<void()> &write);
  void TellEnd(const std::string &place);
  TSession &session_;
};
