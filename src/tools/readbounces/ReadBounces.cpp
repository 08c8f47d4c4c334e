// Reads every mail in some folders as returned mail and prints a line for each, with a TAB between the fields:
// "bounce", "complaint" or "-", the address that failed, the cause, the campaign that it quotes, the path.
//   ReadBounces FOLDER...
#include "../MailFiles.h"
#include "base/Files.h"
#include "deliverability/bounces/BounceReader.h"
#include <iostream>

int main(int count, char **arguments) try {
  if (count < 2) {
    std::cerr << "ReadBounces FOLDER...\n";
    return 2;
  }
  for (int i = 1; i < count; ++i)
    for (const std::string &path : MailsIn(arguments[i])) {
      const TReturnedMailResult mail = ReadReturnedMail(ReadFile(path));
      std::cout << (mail.Bounce      ? "bounce"
                    : mail.Complaint ? "complaint"
                                     : "-")
                << '\t' << OneField(mail.Address) << '\t' << OneField(mail.Cause) << '\t'
                << OneField(mail.Message.Campaign) << '\t' << path << '\n';
    }
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
