// Byte streams. Positions and sizes count bytes.
#pragma once

#include <span>

#include "tervak/runtime/exceptions.h"

namespace tervak {

enum class TSeekOrigin { Beginning, Current, End };

class TStream {
 public:
  virtual ~TStream() = default;
  virtual size_t Read(void* buffer, size_t count) = 0;  // fewer than count only at the end
  virtual size_t Write(const void* buffer, size_t count) = 0;
  virtual int64_t Seek(int64_t offset, TSeekOrigin origin) = 0;
  virtual int64_t Size();
  virtual void SetSize(int64_t size) = 0;

  int64_t Position() { return Seek(0, TSeekOrigin::Current); }
  void SetPosition(int64_t position) { Seek(position, TSeekOrigin::Beginning); }
  void ReadExact(void* buffer, size_t count);            // raises EStreamError "Stream read error"
  void WriteExact(const void* buffer, size_t count);     // raises EStreamError "Stream write error"
  int64_t CopyFrom(TStream& source, int64_t count = 0);  // 0 = the whole source from its start
};

class TMemoryStream : public TStream {
 public:
  TMemoryStream() = default;
  explicit TMemoryStream(Bytes data) : FData(std::move(data)) {}
  size_t Read(void* buffer, size_t count) override;
  size_t Write(const void* buffer, size_t count) override;
  int64_t Seek(int64_t offset, TSeekOrigin origin) override;
  int64_t Size() override { return static_cast<int64_t>(FData.size()); }
  void SetSize(int64_t size) override;
  Bytes& Data() { return FData; }
  void LoadFromFile(const String& name);

 private:
  Bytes FData;
  size_t FPosition = 0;
};

enum class TFileMode { Read, Create, Append };  // Create truncates; Append makes the file when absent

class TFileStream : public TStream {
 public:
  TFileStream(const String& name, TFileMode mode);  // raises EFileError with the name
  ~TFileStream() override;
  TFileStream(const TFileStream&) = delete;
  TFileStream& operator=(const TFileStream&) = delete;
  size_t Read(void* buffer, size_t count) override;
  size_t Write(const void* buffer, size_t count) override;  // raises on a full disk
  int64_t Seek(int64_t offset, TSeekOrigin origin) override;
  int64_t Size() override;
  void SetSize(int64_t size) override;
  int Handle() const { return FHandle; }

 private:
  String FName;
  int FHandle = -1;
};

bool FileExists(const String& name);
bool DirectoryExists(const String& name);
bool CreateDir(const String& name);  // one level
bool DeleteFile(const String& name);
String ExtractFilePath(const String& name);  // without a separator at its end
String GetCurrentDir();

}  // namespace tervak
