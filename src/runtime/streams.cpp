#include "tervak/runtime/streams.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "tervak/runtime/file_name.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

int64_t SeekTarget(int64_t offset, TSeekOrigin origin, int64_t position, int64_t size) {
  const int64_t base = origin == TSeekOrigin::Beginning ? 0
                       : origin == TSeekOrigin::Current ? position
                                                        : size;
  int64_t target;
  if (__builtin_add_overflow(base, offset, &target) || target < 0)
    throw EStreamError(u"Invalid stream position");
  return target;
}

}  // namespace

// --- TStream

int64_t TStream::Size() {
  const int64_t position = Position();
  const int64_t size = Seek(0, TSeekOrigin::End);
  SetPosition(position);
  return size;
}

void TStream::ReadExact(void* buffer, size_t count) {
  if (Read(buffer, count) != count) throw EStreamError(u"Stream read error");
}

void TStream::WriteExact(const void* buffer, size_t count) {
  if (Write(buffer, count) != count) throw EStreamError(u"Stream write error");
}

int64_t TStream::CopyFrom(TStream& source, int64_t count) {
  if (count <= 0) {
    source.SetPosition(0);
    count = source.Size();
  }
  Bytes buffer(static_cast<size_t>(std::min<int64_t>(count, 61440)));
  for (int64_t left = count; left > 0;) {
    const size_t piece = static_cast<size_t>(std::min<int64_t>(left, static_cast<int64_t>(buffer.size())));
    source.ReadExact(buffer.data(), piece);
    WriteExact(buffer.data(), piece);
    left -= static_cast<int64_t>(piece);
  }
  return count;
}

// --- TMemoryStream

size_t TMemoryStream::Read(void* buffer, size_t count) {
  if (FPosition >= FData.size()) return 0;
  count = std::min(count, FData.size() - FPosition);
  if (count) std::memcpy(buffer, FData.data() + FPosition, count);
  FPosition += count;
  return count;
}

size_t TMemoryStream::Write(const void* buffer, size_t count) {
  if (!count) return 0;
  if (FPosition + count > FData.size()) FData.resize(FPosition + count);
  std::memcpy(FData.data() + FPosition, buffer, count);
  FPosition += count;
  return count;
}

int64_t TMemoryStream::Seek(int64_t offset, TSeekOrigin origin) {
  FPosition = static_cast<size_t>(SeekTarget(offset, origin, static_cast<int64_t>(FPosition), Size()));
  return static_cast<int64_t>(FPosition);
}

void TMemoryStream::SetSize(int64_t size) {
  FData.resize(static_cast<size_t>(std::max<int64_t>(size, 0)));
  FPosition = std::min(FPosition, FData.size());
}

void TMemoryStream::LoadFromFile(const String& name) {
  TFileStream file(name, TFileMode::Read);
  Bytes data(static_cast<size_t>(file.Size()));
  size_t used = 0;
  // The size is a hint only: pipes and files of the system tell none.
  while (true) {
    if (used == data.size()) data.resize(used + std::max<size_t>(4096, used / 2));
    const size_t got = file.Read(data.data() + used, data.size() - used);
    used += got;
    if (used < data.size()) break;
  }
  data.resize(used);
  FData = std::move(data);
  FPosition = 0;
}

// --- TFileStream

TFileStream::TFileStream(const String& name, TFileMode mode) : FName(name) {
  static constexpr int flags[] = {O_RDONLY, O_WRONLY | O_CREAT | O_TRUNC, O_WRONLY | O_CREAT | O_APPEND};
  const AnsiString path = FileNameToBytes(name);
  do {
    FHandle = ::open(path.c_str(), flags[static_cast<int>(mode)] | O_CLOEXEC, 0666);
  } while (FHandle < 0 && errno == EINTR);
  int error = FHandle < 0 ? errno : 0;
  struct stat info;
  if (!error && ::fstat(FHandle, &info) == 0 && S_ISDIR(info.st_mode)) error = EISDIR;
  if (error) {
    if (FHandle >= 0) ::close(FHandle);
    throw EFileError(
        Format(mode >= TFileMode::Create ? u"Cannot create file \"%s\". %s" : u"Cannot open file \"%s\". %s",
               name, std::strerror(error)));
  }
}

TFileStream::~TFileStream() { ::close(FHandle); }

size_t TFileStream::Read(void* buffer, size_t count) {
  size_t done = 0;
  while (done < count) {
    const ssize_t got = ::read(FHandle, static_cast<char*>(buffer) + done, count - done);
    if (got == 0) break;
    if (got > 0)
      done += static_cast<size_t>(got);
    else if (errno != EINTR)
      throw EStreamError(Format(u"Cannot read file \"%s\". %s", FName, std::strerror(errno)));
  }
  return done;
}

size_t TFileStream::Write(const void* buffer, size_t count) {
  size_t done = 0;
  while (done < count) {
    const ssize_t put = ::write(FHandle, static_cast<const char*>(buffer) + done, count - done);
    if (put >= 0)
      done += static_cast<size_t>(put);
    else if (errno != EINTR)
      throw EStreamError(Format(u"Cannot write file \"%s\". %s", FName, std::strerror(errno)));
  }
  return done;
}

int64_t TFileStream::Seek(int64_t offset, TSeekOrigin origin) {
  static constexpr int whence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  const int64_t position = ::lseek(FHandle, offset, whence[static_cast<int>(origin)]);
  if (position < 0)
    throw EStreamError(Format(u"Cannot seek in file \"%s\". %s", FName, std::strerror(errno)));
  return position;
}

int64_t TFileStream::Size() {
  struct stat info;
  return ::fstat(FHandle, &info) == 0 ? info.st_size : 0;
}

void TFileStream::SetSize(int64_t size) {
  if (::ftruncate(FHandle, size) != 0)
    throw EStreamError(Format(u"Cannot write file \"%s\". %s", FName, std::strerror(errno)));
}

// --- Files

namespace {

bool HasMode(const String& name, bool directory) {
  struct stat info;
  return ::stat(FileNameToBytes(name).c_str(), &info) == 0 && S_ISDIR(info.st_mode) == directory;
}

}  // namespace

bool FileExists(const String& name) { return HasMode(name, false); }
bool DirectoryExists(const String& name) { return HasMode(name, true); }
bool CreateDir(const String& name) { return ::mkdir(FileNameToBytes(name).c_str(), 0777) == 0; }
bool DeleteFile(const String& name) { return ::unlink(FileNameToBytes(name).c_str()) == 0; }

String ExtractFilePath(const String& name) {
  const size_t slash = name.rfind(u'/');
  return slash == name.npos ? String() : name.substr(0, std::max<size_t>(slash, 1));  // "/a" lies in "/"
}

String GetCurrentDir() {
  std::unique_ptr<char, void (*)(void*)> path(::getcwd(nullptr, 0), std::free);
  if (!path) throw EOSError(Format(u"No current folder. %s", std::strerror(errno)));
  return FromUtf8(path.get());
}

}  // namespace tervak
