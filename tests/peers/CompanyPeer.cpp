/*
 * Sets up nginx with https in front of the service, from the example in README.md. The service is
 * started first, with the public addresses in its settings; then the example gets the ports,
 * folder and host name of this test and is included in a small nginx configuration. The
 * constructor returns when nginx takes connections. An example that no longer holds an expected
 * text ends in an exception.
 */
#include "peers/CompanyPeer.h"
#include "base/Files.h"
#include "shared/Strings.h"
#include "support/TestFolders.h"
#include <fmt/format.h>
#include <stdexcept>

std::string ReadmeExample(std::string_view language) {
  const std::string readme = ReadFile(TestData("README.md")), start = "```" + std::string(language) + "\n";
  const size_t at = readme.find(start);
  if (at == std::string::npos) throw std::runtime_error("no example for " + std::string(language));
  // Takes the text between the opening line and the next three backticks, without either of them.
  return readme.substr(at + start.size(), readme.find("```", at + start.size()) - at - start.size());
}

TCompanyPeer::TCompanyPeer(const std::string &settings) : TCompanyPeer(settings, FreePort(), FreePort()) {}

// The service needs both public ports in its settings and is the first member to be made, so the
// ports are chosen before and handed in by the other constructor.
TCompanyPeer::TCompanyPeer(const std::string &settings, int port, int programsPort)
    : Service(0, fmt::format("ProgramsUrl=https://localhost:{}\nRecipientsUrl=https://localhost:{}/mail\n{}",
                             programsPort, port, settings)),
      port_(port), url_("https://localhost:" + std::to_string(port)) {
  const std::string path = folder_.Path();
  MakeCertificate(path);
  std::string sites = ReadmeExample("nginx");
  // The word listen and the closing space belong to the pattern: a bare 443 would also be found in
  // 8443. The first entry adds a listener without https; what follows in the example's line
  // applies to the second one only.
  const std::pair<std::string, std::string> places[] = {
      {"listen 443 ", fmt::format("listen 127.0.0.1:{}; listen 127.0.0.1:{} ", plainPort_, port)},
      {"listen 8443 ", fmt::format("listen 127.0.0.1:{} ", programsPort)},
      {"127.0.0.1:8751", "127.0.0.1:" + std::to_string(Service.RecipientsPort())},
      {"127.0.0.1:8750", "127.0.0.1:" + std::to_string(Service.ProgramsPort())},
      {"/etc/ssl/tovarelle/", path},
      {"news.example.com", "localhost"}};
  for (const auto &[written, here] : places) {
    if (sites.find(written) == std::string::npos) throw std::runtime_error("README.md lacks " + written);
    sites = Replace(sites, written, here);
  }
  WriteFile(path + "sites.conf", sites);
  WriteFile(path + "nginx.conf", fmt::format(R"(
daemon off;
worker_processes auto;
worker_rlimit_nofile 40000;
pid {0}pid;
error_log {0}error;
events {{ worker_connections 16384; }}
http {{
  access_log {0}log;
  client_body_temp_path {0}t1; proxy_temp_path {0}t2; fastcgi_temp_path {0}t3; uwsgi_temp_path {0}t4;
  scgi_temp_path {0}t5;
  include {0}sites.conf;
}}
)",
                                             path));
  nginx_ = std::make_unique<TChildProcess>(
      std::vector<std::string>{"/usr/sbin/nginx", "-p", path, "-c", path + "nginx.conf"}, path + "output");
  WaitForPort(port_, *nginx_, path + "output");
}
