// Whether mail servers believe that the company's messages come from its own domain. The settings name the servers that
// send for the company and the names of its DKIM keys.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

struct SPF_dns_server_struct;

struct TSenderDomainResults {
  bool HasSpf = false;
  bool LetsServersSend = false; // all of them
  bool HasDkimKey = false;      // each that is named
};

class TSenderDomains {
public:
  /// `nameServer`: in tests, which have their own domains. It is given away.
  using TNameServer = std::function<SPF_dns_server_struct *()>;
  TSenderDomains(std::vector<std::string> servers, std::vector<std::string> dkimKeys, TNameServer nameServer = {});

  /// None without settings, or when no name server answers.
  std::optional<TSenderDomainResults> Check(const std::string &domain) const;

private:
  const std::vector<std::string> servers_, dkimKeys_;
  const TNameServer nameServer_;
};
