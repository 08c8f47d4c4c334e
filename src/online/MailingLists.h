// The mailing lists that the account keeps at the online service. One job names them or fetches one. The rows stay in
// memory: a program that is killed leaves no addresses on the disk.
//
// The service sends each row enciphered under the password of its list, with these columns between TABs: address, last
// name, first name, greeting (0, 1 or 2), birth date (year-month-day), address, its complement, postcode, city, country,
// telephone, fax, mobile, company. Behind the rows stand a line ".", a code (0: all is well) and a closing line.
#pragma once
#include "jobs/Jobs.h"
#include "online/HttpClient.h"

struct TMailingListJob {
  std::string ServiceUrl = {}; // TAccountAnswer::ListUrl
  std::string AccountId = {};
  std::string ListId = {};     // empty: names the lists
  std::string Lng = {};        // of the dates, see shared/ValueForms.h
  std::string Key = {};        // see MailingListKey
  std::string PassPhrase = {}; // of the list
  int TimeOut = 45000;
  TCredentials Proxy = {};
  std::string Secret = {}; // of the service
};

struct TMailingListResult {
  /// Codes that no service gives: no answer, and a list that isn't whole.
  enum : int { NotRead = -1000, NotWhole = -1003 };
  int Code = NotRead;    // 0: all went well
  std::string ErrorText; // HTML; empty when all went well
  /// Lines that end with CR LF. Of names: "id TAB name TAB number of recipients" each; the last one is the token. Of a
  /// list: its rows, with greetings and dates as the language writes them.
  std::string ListText;
  int Count = 0; // of lists, or of rows
};

[[nodiscard]] TJobHandle MailingListJob(TJobs &jobs, TMailingListJob request,
                                        TJobCallbacks<TMailingListResult> callbacks);

/// Opens a list, made of the last line of ListText and the list's password.
std::string MailingListKey(std::string_view token, std::string_view password);
/// Leaves only the rows of an answer and gives its code. One without a whole end is emptied.
int CutMailingListEnd(std::string &answer);
/// A row as the service sends it becomes one of ListText.
std::string LocalMailingListRow(const std::string &row, std::string_view language);
