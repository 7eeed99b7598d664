#include "server/server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <list>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "server/engine/engine.h"
#include "server/sample.h"
#include "server/session/session.h"

namespace tervak {

using namespace standin;

struct StandInServer::State {
  struct Client {
    int socket = -1;
    std::atomic<bool> stopping{false};
    std::atomic<bool> done{false};
    std::thread thread;
  };

  int socket = -1;
  uint16_t port = 0;
  std::shared_ptr<Database> database;
  std::atomic<bool> stopping{false};
  std::thread listener;
  std::mutex lock;
  std::list<Client> clients;
  Faults faults;
  std::vector<std::string> statements;
  int nextId = 10;

  void Log(const std::string& text) {
    std::lock_guard guard(lock);
    if (statements.size() < 100000) statements.push_back(text);
  }

  void Listen() {
    while (!stopping) {
      pollfd p{socket, POLLIN, 0};
      if (poll(&p, 1, 20) > 0) {
        int s = accept(socket, nullptr, nullptr);
        if (s < 0) continue;
        int one = 1;
        setsockopt(s, IPPROTO_TCP, TCP_NODELAY, &one, sizeof one);
        std::lock_guard guard(lock);
        Client& c = clients.emplace_back();
        c.socket = s;
        c.thread = std::thread([this, &c, f = faults, id = ++nextId] {
          try {
            Session(c.socket, c.stopping, database, f, id, port, [this](const std::string& text) {
              Log(text);
            }).Run();
          } catch (const std::exception& e) {
            Log(std::string("-- session failed: ") + e.what());
          }
          shutdown(c.socket, SHUT_RDWR);
          close(c.socket);
          c.done = true;
        });
      }
      Reap(false);
    }
  }

  // Joins the sessions that have ended, or all.
  void Reap(bool all) {
    std::list<Client> ended;
    {
      std::lock_guard guard(lock);
      for (auto it = clients.begin(); it != clients.end();) {
        auto next = std::next(it);
        if (all) it->stopping = true;
        if (all || it->done) ended.splice(ended.end(), clients, it);
        it = next;
      }
    }
    for (auto& c : ended) c.thread.join();
  }
};

StandInServer::StandInServer() : StandInServer(Options()) {}

StandInServer::StandInServer(Options options) : FState(std::make_shared<State>()) {
  State& s = *FState;
  s.database = MakeDatabase(options);
  for (auto& statement : SampleStatements()) Execute(statement);
  s.socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int one = 1;
  setsockopt(s.socket, SOL_SOCKET, SO_REUSEADDR, &one, sizeof one);
  sockaddr_in a{};
  a.sin_family = AF_INET;
  a.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  a.sin_port = htons(options.port);
  socklen_t size = sizeof a;
  if (bind(s.socket, reinterpret_cast<sockaddr*>(&a), size) != 0 || listen(s.socket, 64) != 0) {
    close(s.socket);
    throw std::runtime_error("cannot listen on port " + std::to_string(options.port));
  }
  getsockname(s.socket, reinterpret_cast<sockaddr*>(&a), &size);
  s.port = ntohs(a.sin_port);
  s.listener = std::thread([state = FState.get()] { state->Listen(); });
}

StandInServer::~StandInServer() { Stop(); }

void StandInServer::Stop() {
  State& s = *FState;
  if (!s.listener.joinable()) return;
  s.stopping = true;
  s.listener.join();
  close(s.socket);
  s.Reap(true);
}

uint16_t StandInServer::Port() const { return FState->port; }
std::string StandInServer::Address() const {
  return "127.0.0.1:" + std::to_string(FState->port) + ":" + FState->database->FOptions.sid;
}

void StandInServer::SetFaults(const Faults& faults) {
  std::lock_guard guard(FState->lock);
  FState->faults = faults;
}

void StandInServer::Execute(const std::string& sql, const std::string& user) {
  Engine engine(FState->database, user, nullptr);
  ParsedPtr p = Parse(sql);
  BindNames names;
  auto none = [](const Translated::Param&) { return Datum(); };
  std::vector<BindValue> binds;
  std::vector<std::shared_ptr<Rows>> results;
  switch (p->kind) {
    case Parsed::Query:
      throw std::runtime_error("Execute is for statements without rows");
    case Parsed::Change:
      engine.Run(engine.Translate(*p->change, names), names, none);
      break;
    case Parsed::Block:
      RunBlock(engine, *p, binds, results);
      break;
    case Parsed::Ddl:
      engine.RunDdl(*p);
      break;
    case Parsed::Control:
      engine.RunControl(*p);
      break;
  }
  engine.Commit();
}

std::vector<std::string> StandInServer::TakeStatements() {
  std::lock_guard guard(FState->lock);
  return std::exchange(FState->statements, {});
}

int64_t StandInServer::Calls() const { return FState->database->FCalls; }

int StandInServer::Sessions() const {
  std::lock_guard guard(FState->lock);
  int n = 0;
  for (auto& c : FState->clients) n += !c.done;
  return n;
}

void StandInServer::DropSessions() { FState->Reap(true); }

}  // namespace tervak
