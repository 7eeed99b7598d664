// The numbers of messages, calls and data types.
#pragma once

#include <cstdint>

namespace tervak::standin {

// The first byte of each message.
enum Message : uint8_t {
  mProtocol = 0x01,
  mDataTypes = 0x02,
  mCall = 0x03,
  mEndOfCall = 0x04,
  mRowHeader = 0x06,
  mValues = 0x07,  // a row, or the values of binds
  mParameters = 0x08,
  mStatus = 0x09,
  mDirections = 0x0b,  // which binds have an output value
  mLobData = 0x0e,
  mWarning = 0x0f,
  mDescription = 0x10,
  mPiggyback = 0x11,
  mBitVector = 0x15,
  mServer = 0x17,
  mImplicitResults = 0x1b,
  mCombined = 0x22  // protocol, data types and phase one of the logon in one packet
};

// The second byte of a call.
enum Function : uint8_t {
  fExecuteAgain = 0x04,
  fFetch = 0x05,
  fLogOff = 0x09,
  fCommit = 0x0e,
  fRollback = 0x0f,
  fVersion = 0x3b,
  fExecuteAndFetch = 0x4e,
  fExecute = 0x5e,
  fLob = 0x60,  // as a piggy-back: frees temporary LOBs
  fCloseCursors = 0x69,
  fSwitchSession = 0x6b,
  fLogonTwo = 0x73,
  fLogonOne = 0x76,
  fPing = 0x93,
  fClientReport = 0xbf
};

// Options of an execute.
enum Option : uint32_t {
  oParse = 0x1,
  oDefine = 0x10,
  oExecute = 0x20,
  oFetch = 0x40,
  oCommit = 0x100,
  oDescribeOnly = 0x20000,
  oNoBitVectors = 0x40000,
  oBatchErrors = 0x80000
};
// In place 9 of its vector.
enum VectorFlag : uint32_t { vRowsOfIterations = 0x4000, vImplicitResults = 0x8000 };

// Statement kinds in the end of a call, as far as they matter here.
constexpr int kQueryKind = 3;

enum WireType : uint8_t {
  kVarchar = 1,
  kNumber = 2,
  kInteger = 3,
  kString = 5,
  kVarnum = 6,
  kLong = 8,
  kVarcharWithLength = 9,
  kRowidColumn = 11,
  kDate = 12,
  kRaw = 23,
  kLongRaw = 24,
  kXml = 58,
  kChar = 96,
  kBinaryFloat = 100,
  kBinaryDouble = 101,
  kCursor = 102,
  kRowidText = 104,
  kObject = 109,
  kRef = 111,
  kClob = 112,
  kBlob = 113,
  kBfile = 114,
  kTimestamp = 180,
  kTimestampTz = 181,
  kIntervalYm = 182,
  kIntervalDs = 183,
  kUrowid = 208,
  kTimestampLtz = 231,
  kBoolean = 252
};

}  // namespace tervak::standin
