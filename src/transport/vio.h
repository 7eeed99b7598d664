// Byte streams to a server: the blocking contract, and TCP.
#pragma once

#include <atomic>

#include "tervak/transport/socket_exception.h"
#include "tervak/transport/transport_options.h"

namespace tervak {

// One thread reads; Write, GetConnected and Abort may run at the same time in another one.
class TCRVio {
 public:
  TCRVio() = default;
  TCRVio(const TCRVio&) = delete;
  TCRVio& operator=(const TCRVio&) = delete;
  virtual ~TCRVio() = default;

  bool TryConnect();                  // False: LastError says why
  virtual void Connect() = 0;         // raises SocketException
  virtual void Close() noexcept = 0;  // once; harmless when closed
  virtual void Abort() noexcept = 0;  // ends a read or write that waits in another thread, who then closes
  virtual bool GetConnected() const = 0;

  // Waits for at least one byte and returns how many came; 0 when the peer has closed. Raises
  // SocketException.
  virtual size_t Read(uint8_t* buffer, size_t count) = 0;
  // Of a connected stream: how long Read waits, 0 for ever; then it raises a SocketException with the code
  // ETIMEDOUT, and may be called again. Streams may ignore it.
  virtual void SetReadTimeout(int /*seconds*/) {}
  // Writes everything; a result below count means failure, and LastError says why.
  size_t Write(const uint8_t* buffer, size_t offset, size_t count);

  const String& LastError() const { return FLastError; }
  int LastErrorCode() const { return FLastErrorCode; }  // errno, 0 when there is none

 protected:
  virtual size_t DoWrite(const uint8_t* buffer, size_t count) = 0;  // some bytes; raises SocketException

 private:
  String FLastError;
  int FLastErrorCode = 0;
};

class TCRVioSocket : public TCRVio {
 public:
  TCRVioSocket(String host, int port, TIPVersion ipVersion)
      : FHost(std::move(host)), FPort(port), FIPVersion(ipVersion) {}

  const String& Host() const { return FHost; }
  int Port() const { return FPort; }
  void SetHost(String host);  // both raise SocketException while connected
  void SetPort(int port);

  void SetConnectTimeout(int seconds) { FConnectTimeout = seconds; }  // 0: the system's
  void SetSendTimeout(int seconds);

 protected:
  virtual void ApplySendTimeout() = 0;

  String FHost;
  int FPort;
  TIPVersion FIPVersion;
  int FConnectTimeout = 0;
  int FSendTimeout = 0;
};

// TCP without Nagle's delay. Every address of the host's name is tried. When the host vanishes, reads and writes fail
// about a minute later.
class TCRVioTcp : public TCRVioSocket {
 public:
  using TCRVioSocket::TCRVioSocket;
  ~TCRVioTcp() override { Close(); }

  // Goes through a proxy that the options name; the proxy's own answer counts against the connect time-out.
  void SetProxy(const TProxyOptions& proxy) { FProxy = proxy; }

  void Connect() override;
  void Close() noexcept override;
  void Abort() noexcept override;
  bool GetConnected() const override { return FSocket.load() >= 0; }
  size_t Read(uint8_t* buffer, size_t count) override;
  void SetReadTimeout(int seconds) override;

 protected:
  size_t DoWrite(const uint8_t* buffer, size_t count) override;
  void ApplySendTimeout() override;

 private:
  void WatchHost();

  TProxyOptions FProxy;
  int FReadTimeout = 0, FReadLook = 0;  // seconds, of which Read waits so many at a time
  std::atomic<int> FSocket{-1};
};

}  // namespace tervak
