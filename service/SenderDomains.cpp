/*
 * Asks DNS through libspf2 whether a domain's SPF record passes each sending server and whether
 * each DKIM key is published. Check makes one SPF server object and uses it for both questions:
 * Judge for the addresses, HasKey for the keys. A lookup that fails for the moment ends the check
 * without results, so trouble with a name server isn't reported as a missing record.
 */
#include "service/SenderDomains.h"
#include "shared/Strings.h"
#include <memory>
#include <sys/types.h>
extern "C" {
#include <netinet/in.h>
#include <spf2/spf.h>
#include <spf2/spf_dns_resolv.h>
}

namespace {

// Turns a C function that frees into a deleter without state; unique_ptr doesn't call it for null.
template <auto Free> struct TFree {
  template <class T> void operator()(T *thing) const { Free(thing); }
};
using TServer = std::unique_ptr<SPF_server_t, TFree<SPF_server_free>>;
using TRequest = std::unique_ptr<SPF_request_t, TFree<SPF_request_free>>;
using TRecords = std::unique_ptr<SPF_dns_rr_t, TFree<SPF_dns_rr_free>>;

SPF_result_t Judge(SPF_server_t &server, const std::string &address, const std::string &domain) {
  const TRequest request(SPF_request_new(&server));
  // IPv6 addresses contain a colon, IPv4 addresses don't. An address that libspf2 can't read gives
  // INVALID, and Check then has no results.
  const bool isLong = address.find(':') != std::string::npos;
  if ((isLong ? SPF_request_set_ipv6_str(request.get(), address.c_str())
              : SPF_request_set_ipv4_str(request.get(), address.c_str())) != SPF_E_SUCCESS)
    return SPF_RESULT_INVALID;
  SPF_request_set_helo_dom(request.get(), domain.c_str());
  SPF_request_set_env_from(request.get(), ("postmaster@" + domain).c_str());
  SPF_response_t *response = nullptr;
  SPF_request_query_mailfrom(request.get(), &response);
  const SPF_result_t result = response ? SPF_response_result(response) : SPF_RESULT_TEMPERROR;
  if (response) SPF_response_free(response);
  return result;
}

/// An empty key was withdrawn. None when nobody answers.
std::optional<bool> HasKey(SPF_server_t &server, const std::string &name) {
  const TRecords records(SPF_dns_lookup(server.resolver, name.c_str(), ns_t_txt, 0));
  // Only a temporary failure gives none; a name without TXT records ends as false below.
  if (!records || records->herrno == TRY_AGAIN) return std::nullopt;
  // One record with a key is enough: "v=DKIM1; p=MIGf" has one, "v=DKIM1; p=" has none.
  for (int i = 0; i < records->num_rr; ++i)
    for (const std::string &tag : ParseTokens(records->rr[i]->txt, "; \t"))
      if (tag.starts_with("p=") && tag.size() > 2) return true;
  return false;
}

} // namespace

TSenderDomains::TSenderDomains(std::vector<std::string> servers, std::vector<std::string> dkimKeys,
                               TNameServer nameServer)
    : servers_(std::move(servers)), dkimKeys_(std::move(dkimKeys)), nameServer_(std::move(nameServer)) {}

std::optional<TSenderDomainResults> TSenderDomains::Check(const std::string &domain) const {
  // The results below start as true and can only be lowered, so an empty list would pass without a
  // question asked.
  if (servers_.empty() || dkimKeys_.empty()) return std::nullopt;
  const TServer server(SPF_server_new_dns(nameServer_ ? nameServer_() : SPF_dns_resolv_new(nullptr, nullptr, 0), 0));
  if (!server) return std::nullopt;
  TSenderDomainResults results{.HasSpf = true, .LetsServersSend = true, .HasDkimKey = true};
  for (const std::string &address : servers_) {
    const SPF_result_t result = Judge(*server, address, domain);
    if (result == SPF_RESULT_TEMPERROR || result == SPF_RESULT_INVALID) return std::nullopt;
    // A soft fail proves that there is a record, so HasSpf stays true while LetsServersSend
    // becomes false.
    results.HasSpf &= result != SPF_RESULT_NONE;
    results.LetsServersSend &= result == SPF_RESULT_PASS;
  }
  for (const std::string &key : dkimKeys_) {
    const std::optional<bool> hasKey = HasKey(*server, key + "._domainkey." + domain);
    if (!hasKey) return std::nullopt;
    results.HasDkimKey &= *hasKey;
  }
  return results;
}
