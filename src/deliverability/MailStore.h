// Where returned mail lies: a mailbox, a folder of message files. Mails are numbered from 1.
#pragma once
#include "deliverability/ReadMails.h"
#include "deliverability/bounces/BounceReader.h"
#include "online/PopMailbox.h"
#include "shared/Ask.h"
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

/// Everything throws ETovarelle when it fails, and EAbort when stopped.
class TMailStore {
public:
  /// Of a longer mail only the beginning is needed.
  static constexpr size_t MaxMailSize = 256 * 1024;

  virtual ~TMailStore() = default;
  /// Of the open campaign; called on that other thread.
  TIsRecipient IsRecipient;
  /// Says what it does and returns the number of mails.
  virtual int Open(TProgress &progress) = 0;
  /// Empty for what is no mail.
  virtual std::string Read(int number) = 0;
  /// What a mail that was read tells. Called on another thread while the next ones are read.
  virtual TReturnedMailResult Judge(std::string_view mail) const { return ReadReturnedMail(mail, IsRecipient); }
  /// All that counts in the first `read` mails is safe. Of these, `unproven` wait for a person, and `leaving` are about to be
  /// deleted or come again.
  virtual void Remember(int /*read*/, const std::vector<int> & /*unproven*/, const std::vector<int> & /*leaving*/) {}
  /// To be called once, when all that counts in these mails is safe.
  virtual void Delete(const std::vector<int> &numbers) = 0;
};

class TPopStore : public TMailStore {
public:
  TPopStore(const TPopSetup &setup, std::stop_token stop) : mailbox_(setup, std::move(stop)) {}
  /// The server couldn't be reached or said nothing.
  std::function<void(const std::string &why)> OnSilence;
  /// For who comes again and again: leaves out what was read before, begins with the newest mail, and ends after so many.
  void ReadOnlyNew(TReadMails &before, int most) {
    before_ = &before;
    most_ = most;
  }
  /// Mails that were read before and wait for a person, and those that there was no time for.
  int Waiting() const { return waiting_; }
  int Unread() const { return unread_; }

  int Open(TProgress &progress) override;
  std::string Read(int number) override;
  void Remember(int read, const std::vector<int> &unproven, const std::vector<int> &leaving) override;
  void Delete(const std::vector<int> &numbers) override;

private:
  template <class TCall> auto Hear(const TCall &call) {
    try {
      return call();
    } catch (const EMailboxSilent &error) {
      if (OnSilence) OnSilence(error.what());
      throw;
    }
  }
  void ChooseNew(int count);
  const TPopMailbox::TMessage &Chosen(int number) const { return chosen_.at(static_cast<size_t>(number - 1)); }

  TPopMailbox mailbox_;
  TReadMails *before_ = nullptr;
  int most_ = 0, waiting_ = 0, unread_ = 0;
  std::vector<TPopMailbox::TMessage> chosen_; // with ReadOnlyNew
};

/// The "*.eml" files of a folder, without those of its sub-folders.
class TMessageFolder : public TMailStore {
public:
  explicit TMessageFolder(std::string folder) : folder_(std::move(folder)) {}
  int Open(TProgress &progress) override;
  std::string Read(int number) override;
  void Delete(const std::vector<int> &numbers) override;

private:
  std::string folder_;
  std::vector<std::string> files_;
};
