// A provider's mail server that fails for an hour says of people that they don't exist, and nobody would notice that they get
// nothing more. Of those who were written to before hardly two in a hundred vanish at once: when many people of one provider
// became bounces on one day, it has probably failed. So it is with many firms, which may have their mail at the same place.
#pragma once
#include <string>
#include <vector>

class TDataList;
class TSession;

/// Where such people are left out: domains. When they were written to for the first time, only where half of all are out.
std::vector<std::string> FailedProviders(const TDataList &recipients, const TSession &session);
