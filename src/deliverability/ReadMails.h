// Which mails of a mailbox the starts of the program have read: those that stay there aren't fetched each time.
//
// They are kept in the person's own data, for a colleague's program may find other things in them.
#pragma once
#include <map>
#include <string>

struct TBounceMailbox;

class TReadMails {
public:
  static constexpr const char *FileName = "ReadMails.txt";
  /// Without a folder nothing is remembered. Whoever changes what becomes of the mails has all of them read again.
  TReadMails(const std::string &applicationData, const TBounceMailbox &mailbox);

  /// By the server's names for them: whether a mail waits until the person says what it is.
  std::map<std::string, bool> Mails;
  void Save() const;
  /// The person has been asked: the next start looks at these again.
  void ForgetWaiting();

private:
  const std::string path_, mailbox_;
};
