// Who may use the templates: "TemplateLogins" in the folder of the data, a line for each login, with its address, a salt
// and the salted hash of the password between TABs. The file is read anew for each question. As long as it is missing,
// everybody is accepted who may use the programs' port.
//
//   TovarelleService --add-template-login anna@example.com     asks for the password; the same again changes it
#pragma once
#include <mutex>
#include <string>
#include <string_view>

class TTemplateLogins {
public:
  explicit TTemplateLogins(const std::string &data) : file_(data + "TemplateLogins") {}
  /// Throws ETovarelle for what is no address, or an empty password.
  void Add(const std::string &address, const std::string &password);
  bool Accepts(const std::string &address, const std::string &password);
  /// False for the content of a file that a power failure has cut or emptied.
  static bool AreWhole(std::string_view content);

private:
  std::string file_;
  std::mutex mutex_; // one hash at a time: guessing passwords must not take all processors
};
