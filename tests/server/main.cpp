// tervak-server: the stand-in server as a program. Prints its port, then serves until it is ended.
#include <csignal>
#include <cstdio>
#include <functional>
#include <map>
#include <string>

#include "server/server.h"

namespace {

using tervak::StandInServer;

struct Choice {
  const char* help;
  std::function<void(const std::string&)> set;
};

StandInServer::Verifier VerifierOf(const std::string& name) {
  return name == "sha1"  ? StandInServer::Verifier::Sha1
         : name == "10g" ? StandInServer::Verifier::Hash10g
                         : StandInServer::Verifier::Sha512;
}

std::map<std::string, Choice> Choices(StandInServer::Options& options, StandInServer::Faults& faults) {
  auto number = [](auto& into) {
    return [&into](const std::string& v) {
      into = static_cast<std::remove_reference_t<decltype(into)>>(std::stoll(v));
    };
  };
  auto user = [&](const std::string& v) {
    options.users[v.substr(0, v.find('/'))] = v.substr(v.find('/') + 1);
  };
  auto sid = [&](const std::string& v) { options.sid = options.service = v; };
  auto verifier = [&](const std::string& v) { options.verifier = VerifierOf(v); };
  return {{"port", {"port on 127.0.0.1; 0 takes a free one", number(options.port)}},
          {"user", {"NAME/PASSWORD: one more user", user}},
          {"sid", {"instead of orcl", sid}},
          {"verifier", {"sha1, sha512 or 10g", verifier}},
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
}

int Usage(const std::map<std::string, Choice>& choices) {
  fprintf(stderr, "usage: tervak-server [--option=value ...]\n");
  for (auto& [name, c] : choices) fprintf(stderr, "  --%-11s %s\n", name.c_str(), c.help);
  return 2;
}

}  // namespace

int main(int argc, char** argv) {
  StandInServer::Options options;
  StandInServer::Faults faults;
  const auto choices = Choices(options, faults);
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    const size_t equals = argument.find('=');
    if (!argument.starts_with("--") || equals == std::string::npos) return Usage(choices);
    auto choice = choices.find(argument.substr(2, equals - 2));
    if (choice == choices.end()) return Usage(choices);
    choice->second.set(argument.substr(equals + 1));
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
