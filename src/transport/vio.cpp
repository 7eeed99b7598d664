#include "tervak/transport/vio.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <optional>

#include "tervak/runtime/text.h"
#include "tervak/transport/io_handler.h"
#include "tervak/transport/proxy.h"
#include "tervak/transport/resolve.h"

namespace tervak {
namespace {

using Clock = std::chrono::steady_clock;
constexpr int kProxyAnswerSeconds = 60;  // where no connect time-out is set
constexpr int kVanishedSeconds = 60;     // after which a host that confirms nothing is given up
constexpr int kLookSeconds = 20;         // the longest time between two looks at a silent connection

String SystemText(int code) { return FromUtf8(std::strerror(code)); }

void SetTimeout(int socket, int option, int seconds) {
  const timeval time{seconds, 0};
  setsockopt(socket, SOL_SOCKET, option, &time, sizeof time);
}

// ETIMEDOUT is kept for times that callers have set. From the system it means that the host has vanished.
[[noreturn]] void ThrowFailure(int code) {
  throw SocketException(SystemText(code), code == ETIMEDOUT ? EHOSTDOWN : code);
}

void SetNumber(int socket, int level, int option, int value) {
  setsockopt(socket, level, option, &value, sizeof value);
}

// 0, or the errno of the failure. The socket is left blocking.
int ConnectSocket(int socket, const TSocketAddress& address, std::optional<Clock::time_point> deadline) {
  const int flags = fcntl(socket, F_GETFL);
  fcntl(socket, F_SETFL, flags | O_NONBLOCK);
  if (connect(socket, reinterpret_cast<const sockaddr*>(&address.Address), address.Length) != 0) {
    if (errno != EINPROGRESS && errno != EINTR) return errno;
    for (;;) {
      int wait = -1;
      if (deadline) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(*deadline - Clock::now()).count();
        if (left <= 0) return ETIMEDOUT;
        wait = static_cast<int>(std::min<int64_t>(left, 1'000'000'000));
      }
      pollfd waiting{socket, POLLOUT, 0};
      const int ready = poll(&waiting, 1, wait);
      if (ready > 0) break;
      if (ready < 0 && errno != EINTR) return errno;
    }
    int code = 0;
    socklen_t size = sizeof code;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, &code, &size);
    if (code != 0) return code;
  }
  fcntl(socket, F_SETFL, flags);
  return 0;
}

}  // namespace

bool TCRVio::TryConnect() {
  try {
    FLastError.clear();
    FLastErrorCode = 0;
    Connect();
    return true;
  } catch (const SocketException& e) {
    FLastError = e.Message();
    FLastErrorCode = e.ErrorCode();
    return false;
  }
}

size_t TCRVio::Write(const uint8_t* buffer, size_t offset, size_t count) {
  size_t written = 0;
  try {
    while (written < count) written += DoWrite(buffer + offset + written, count - written);
  } catch (const SocketException& e) {
    FLastError = e.Message();
    FLastErrorCode = e.ErrorCode();
  }
  return written;
}

void TCRVioSocket::SetHost(String host) {
  if (GetConnected()) throw SocketException(u"Cannot change host for the active connection");
  FHost = std::move(host);
}

void TCRVioSocket::SetPort(int port) {
  if (GetConnected()) throw SocketException(u"Cannot change port for the active connection");
  FPort = port;
}

void TCRVioSocket::SetSendTimeout(int seconds) {
  if (seconds == FSendTimeout) return;
  FSendTimeout = seconds;
  if (seconds > 0 && GetConnected()) ApplySendTimeout();
}

void TCRVioTcp::Connect() {
  if (GetConnected()) return;
  const bool proxied = !FProxy.Hostname.empty();
  const String& host = proxied ? FProxy.Hostname : FHost;
  const int port = proxied ? FProxy.Port : FPort;

  std::optional<Clock::time_point> deadline;
  if (FConnectTimeout > 0) deadline = Clock::now() + std::chrono::seconds(FConnectTimeout);
  int failure = 0;
  const std::vector<TSocketAddress> addresses = ResolveHost(host, port, FIPVersion);
  for (size_t i = 0; i < addresses.size(); ++i) {
    const TSocketAddress& address = addresses[i];
    // One that does not answer leaves the others their share of the time.
    std::optional<Clock::time_point> end;
    if (deadline) end = Clock::now() + (*deadline - Clock::now()) / static_cast<int>(addresses.size() - i);
    const int socket = ::socket(address.Family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
    failure = socket < 0 ? errno : ConnectSocket(socket, address, end);
    if (failure == 0) {
      SetNumber(socket, IPPROTO_TCP, TCP_NODELAY, 1);
      SetNumber(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
      SetNumber(socket, IPPROTO_TCP, TCP_KEEPIDLE, kVanishedSeconds / 2);
      SetNumber(socket, IPPROTO_TCP, TCP_KEEPINTVL, kVanishedSeconds / 6);
      FSocket = socket;
      WatchHost();
      SetReadTimeout(0);
      break;
    }
    if (socket >= 0) ::close(socket);
  }
  if (!GetConnected())
    throw SocketException(Format(u"Cannot connect to %s:%d: %s", host, port, SystemText(failure)), failure);

  if (proxied) {
    SetReadTimeout(FConnectTimeout > 0 ? FConnectTimeout : kProxyAnswerSeconds);
    try {
      ConnectThroughProxy(*this, FProxy, FHost, FPort, FIPVersion);
    } catch (...) {
      Close();
      throw;
    }
    SetReadTimeout(0);
  }
  ApplySendTimeout();
}

// The system also gives up a host that is there but takes no more data, such as a server whose statement waits for a
// lock in the middle of a long request. That one may take its time.
void TCRVioTcp::WatchHost() {
  int waiting = 0, unsent = 0;
  ioctl(FSocket, SIOCOUTQ, &waiting);
  ioctl(FSocket, SIOCOUTQNSD, &unsent);
  const bool takesNothing = unsent > 0 && unsent == waiting;  // all that was sent is confirmed
  SetNumber(FSocket, IPPROTO_TCP, TCP_USER_TIMEOUT, takesNothing ? 0 : kVanishedSeconds * 1000);
}

void TCRVioTcp::Close() noexcept {
  const int socket = FSocket.exchange(-1);
  if (socket >= 0) ::close(socket);
}

void TCRVioTcp::Abort() noexcept {
  if (GetConnected()) ::shutdown(FSocket, SHUT_RDWR);
}

size_t TCRVioTcp::Read(uint8_t* buffer, size_t count) {
  for (int waited = 0;;) {
    const ssize_t got = ::recv(FSocket, buffer, count, 0);
    if (got >= 0) return static_cast<size_t>(got);
    if (errno == EINTR) continue;
    if (errno != EAGAIN) ThrowFailure(errno);
    WatchHost();
    waited += FReadLook;
    if (FReadTimeout > 0 && waited >= FReadTimeout) throw SocketException(SystemText(ETIMEDOUT), ETIMEDOUT);
  }
}

void TCRVioTcp::SetReadTimeout(int seconds) {
  FReadTimeout = seconds;
  const int looks = std::max((seconds + kLookSeconds - 1) / kLookSeconds, 1);
  FReadLook = seconds > 0 ? (seconds + looks - 1) / looks : kLookSeconds;
  SetTimeout(FSocket, SO_RCVTIMEO, FReadLook);
}

size_t TCRVioTcp::DoWrite(const uint8_t* buffer, size_t count) {
  for (;;) {
    const ssize_t sent = ::send(FSocket, buffer, count, MSG_NOSIGNAL);
    if (sent > 0) {
      if (static_cast<size_t>(sent) < count) WatchHost();  // it has waited
      return static_cast<size_t>(sent);
    }
    if (sent < 0 && errno == EINTR) continue;
    if (errno != EAGAIN) ThrowFailure(errno);
    if (FSendTimeout > 0) throw SocketException(SystemText(ETIMEDOUT), ETIMEDOUT);
    WatchHost();
  }
}

void TCRVioTcp::ApplySendTimeout() {
  SetTimeout(FSocket, SO_SNDTIMEO, FSendTimeout > 0 ? FSendTimeout : kLookSeconds);
}

void TCRIOHandler::NewHandshake(TCRVio&) {
  throw SocketException(u"The listener asks for a new TLS handshake, which the I/O handler cannot start");
}

bool TCRIOHandler::AddKeeper(const void* keeper, std::function<void()> release) {
  const std::lock_guard lock(FLock);
  if (!FEnding) FKeepers[keeper] = std::move(release);
  return !FEnding;
}

void TCRIOHandler::BeforeDestruction() noexcept {
  decltype(FKeepers) keepers;
  {
    const std::lock_guard lock(FLock);
    FEnding = true;
    keepers.swap(FKeepers);
  }
  for (const auto& [keeper, release] : keepers) Quietly(release);
  TComponent::BeforeDestruction();
}

void TCRIOHandlerUtils::RegisterClient(TCRIOHandler* handler, TObject* client) {
  if (handler) handler->FClients.push_back(client);
}

void TCRIOHandlerUtils::UnRegisterClient(TCRIOHandler* handler, TObject* client) {
  if (handler) std::erase(handler->FClients, client);
}

}  // namespace tervak
