// The mailing lists that the account keeps at the online service. One job names them or fetches one as a file of rows.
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
  std::string OutputFile = {}; // of a list: UTF-8, its greetings and dates as the language writes them
  std::string Lng = {};        // "fr", "de", "es" write the day first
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
  std::string ListText;  // a line "id TAB name TAB number of recipients" each; the last line is the token
  int Count = 0;         // of lists, or of rows written
};

[[nodiscard]] TJobHandle MailingListJob(TJobs &jobs, TMailingListJob request,
                                        TJobCallbacks<TMailingListResult> callbacks);

/// Opens a list, made of the last line of ListText and the list's password.
std::string MailingListKey(std::string_view token, std::string_view password);
/// Leaves only the rows in a downloaded file and gives its code. A file without a whole end is emptied.
int CutMailingListEnd(const std::string &file);
/// A row as the service sends it becomes one of the output file.
std::string LocalMailingListRow(const std::string &row, std::string_view language);
