// tervak-server: the stand-in server as a program. Prints its port, then serves until it is ended.
#include <csignal>
#include <cstdio>
#include <cstring>
#include <functional>
#include <map>
#include <string>

#include "server/server.h"

int main(int argc, char** argv) {
  using tervak::StandInServer;
  StandInServer::Options options;
  StandInServer::Faults faults;
  auto number = [](auto& into) {
    return [&into](const std::string& v) {
      into = static_cast<std::remove_reference_t<decltype(into)>>(std::stoll(v));
    };
  };
  struct Choice {
    const char* help;
    std::function<void(const std::string&)> set;
  };
  const std::map<std::string, Choice> choices = {
      {"port", {"port on 127.0.0.1; 0 takes a free one", number(options.port)}},
      {"user",
       {"NAME/PASSWORD: one more user",
        [&](const std::string& v) { options.users[v.substr(0, v.find('/'))] = v.substr(v.find('/') + 1); }}},
      {"sid", {"instead of orcl", [&](const std::string& v) { options.sid = options.service = v; }}},
      {"verifier",
       {"sha1, sha512 or 10g",
        [&](const std::string& v) {
          options.verifier = v == "sha1"  ? StandInServer::Verifier::Sha1
                             : v == "10g" ? StandInServer::Verifier::Hash10g
                                          : StandInServer::Verifier::Sha512;
        }}},
      {"level",
       {"6 (11.2), 7 (12.1), 8 (12.2), 11 (18), 12 (19.3) or 24 (23ai): answer as that server does",
        number(options.level)}},
      {"local-zones", {"1: send values WITH TIME ZONE in local time", number(options.localZones)}},
      {"rows", {"number of generated rows in SCOTT.MANY_ROWS", number(options.manyRows)}},
      {"refuse", {"refuse connections with this listener error", number(faults.refuse)}},
      {"delay", {"milliseconds before each answer", number(faults.delayMs)}},
      {"cut", {"close a connection after so many bytes", number(faults.cutAfterBytes)}},
      {"garble", {"invert the byte at this position", number(faults.garbleAtByte)}},
      {"cut-rows", {"close a connection after so many rows", number(faults.cutAfterRows)}},
      {"no-proof", {"1: do not prove to know the password", number(faults.omitProof)}},
      {"encryption", {"1: require it", number(faults.requireEncryption)}}};
  for (int i = 1; i < argc; ++i) {
    std::string a = argv[i];
    size_t equals = a.find('=');
    auto choice = a.compare(0, 2, "--") == 0 ? choices.find(a.substr(2, equals - 2)) : choices.end();
    if (choice == choices.end() || equals == std::string::npos) {
      fprintf(stderr, "usage: tervak-server [--option=value ...]\n");
      for (auto& [name, c] : choices) fprintf(stderr, "  --%-11s %s\n", name.c_str(), c.help);
      return 2;
    }
    choice->second.set(a.substr(equals + 1));
  }
  sigset_t ends;
  sigemptyset(&ends);
  for (int s : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&ends, s);
  pthread_sigmask(SIG_BLOCK, &ends, nullptr);
  try {
    StandInServer server(options);
    server.SetFaults(faults);
    printf("%d\n", server.Port());
    fflush(stdout);
    int signal;
    sigwait(&ends, &signal);
  } catch (const std::exception& e) {
    fprintf(stderr, "tervak-server: %s\n", e.what());
    return 1;
  }
}
