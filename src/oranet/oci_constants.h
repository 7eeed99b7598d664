// The numbers of the call interface.
#pragma once

#include <cstdint>

namespace tervak {

enum TOCIStatus : int32_t {
  OCI_SUCCESS = 0,
  OCI_SUCCESS_WITH_INFO = 1,  // the error handle holds a warning
  OCI_NEED_DATA = 99,
  OCI_NO_DATA = 100,
  OCI_ERROR = -1,           // the error handle says what
  OCI_INVALID_HANDLE = -2,  // a handle, type or attribute that is not answered
  OCI_CONTINUE = -24200     // what callbacks return
};

enum TOCIHandleType : uint32_t {
  OCI_HTYPE_ENV = 1,
  OCI_HTYPE_ERROR = 2,
  OCI_HTYPE_SVCCTX = 3,
  OCI_HTYPE_STMT = 4,
  OCI_HTYPE_BIND = 5,
  OCI_HTYPE_DEFINE = 6,
  OCI_HTYPE_DESCRIBE = 7,
  OCI_HTYPE_SERVER = 8,
  OCI_HTYPE_SESSION = 9,
  OCI_DTYPE_LOB = 50,
  OCI_DTYPE_PARAM = 53,  // owned by the statement it came from
  OCI_DTYPE_ROWID = 54,
  OCI_DTYPE_FILE = 56,
  OCI_DTYPE_INTERVAL_YM = 62,
  OCI_DTYPE_INTERVAL_DS = 63,
  OCI_DTYPE_TIMESTAMP = 68,
  OCI_DTYPE_TIMESTAMP_TZ = 69,
  OCI_DTYPE_TIMESTAMP_LTZ = 70,
  OCI_DTYPE_XML_STREAM = 74
};

enum TOCIMode : uint32_t {
  OCI_DEFAULT = 0,
  // environment
  OCI_THREADED = 1,
  OCI_OBJECT = 2,
  OCI_EVENTS = 4,
  OCI_NO_UCB = 8,
  OCI_SHARED = 0x10,
  OCI_UTF16 = 0x4000,
  OCI_NCHAR_LITERAL_REPLACE_ON = 0x400000,
  // execute
  OCI_STMT_SCROLLABLE_READONLY = 8,
  OCI_DESCRIBE_ONLY = 0x10,
  OCI_COMMIT_ON_SUCCESS = 0x20,
  OCI_BATCH_ERRORS = 0x80,
  // bind and define: values come and go through callbacks
  OCI_DATA_AT_EXEC = 2,
  OCI_DYNAMIC_FETCH = 2,
  // session
  OCI_SYSDBA = 2,
  OCI_SYSOPER = 4,
  OCI_SYSASM = 0x8000,
  OCI_SYSBACKUP = 0x20000,
  OCI_SYSDG = 0x40000,
  OCI_SYSKM = 0x80000
};

constexpr uint32_t OCI_CRED_RDBMS = 1, OCI_CRED_EXT = 2, OCI_CRED_PROXY = 3;
constexpr uint32_t OCI_NTV_SYNTAX = 1;
constexpr uint16_t OCI_FETCH_NEXT = 2;
constexpr uint8_t OCI_ONE_PIECE = 0, OCI_FIRST_PIECE = 1, OCI_NEXT_PIECE = 2, OCI_LAST_PIECE = 3;
constexpr uint32_t OCI_NUMBER_UNSIGNED = 0, OCI_NUMBER_SIGNED = 2;
constexpr uint8_t SQLCS_IMPLICIT = 1, SQLCS_NCHAR = 2;
constexpr uint8_t OCI_TEMP_BLOB = 1, OCI_TEMP_CLOB = 2;
constexpr uint16_t OCI_DURATION_SESSION = 10;
constexpr uint32_t OCI_RESULT_TYPE_SELECT = 1;
constexpr uint32_t OCI_DYNAMIC_SIZE = 2147483647;  // of a value that callbacks carry

enum TOCIAttribute : uint32_t {
  // columns, binds and defines
  OCI_ATTR_DATA_SIZE = 1,
  OCI_ATTR_DATA_TYPE = 2,
  OCI_ATTR_NAME = 4,
  OCI_ATTR_PRECISION = 5,
  OCI_ATTR_SCALE = 6,
  OCI_ATTR_IS_NULL = 7,
  OCI_ATTR_TYPE_NAME = 8,
  OCI_ATTR_SCHEMA_NAME = 9,
  OCI_ATTR_FSPRECISION = 16,
  OCI_ATTR_CHARSET_ID = 31,
  OCI_ATTR_CHARSET_FORM = 32,
  OCI_ATTR_CHAR_USED = 285,
  OCI_ATTR_CHAR_SIZE = 286,
  OCI_ATTR_LOBPREFETCH_SIZE = 439,
  OCI_ATTR_LOBPREFETCH_LENGTH = 440,
  // service context
  OCI_ATTR_ENV = 5,
  OCI_ATTR_SERVER = 6,
  OCI_ATTR_SESSION = 7,
  OCI_ATTR_CHARSET_NAME = 20,
  OCI_ATTR_CONNECT_TIMEOUT = 10001,  // seconds
  OCI_ATTR_IP_VERSION = 10002,       // TIPVersion
  OCI_ATTR_IO_HANDLER = 10004,       // from here on the option object itself is the value
  OCI_ATTR_SSL_OPTIONS = 10005,
  OCI_ATTR_HTTP_OPTIONS = 10007,
  OCI_ATTR_PROXY_OPTIONS = 10008,
  // user session
  OCI_ATTR_USERNAME = 22,
  OCI_ATTR_PASSWORD = 23,
  OCI_ATTR_CLIENT_IDENTIFIER = 278,
  // statement
  OCI_ATTR_ROW_COUNT = 9,  // rows delivered so far, or changed
  OCI_ATTR_SQLFNCODE = 10,
  OCI_ATTR_PREFETCH_ROWS = 11,
  OCI_ATTR_PREFETCH_MEMORY = 13,
  OCI_ATTR_PARAM_COUNT = 18,
  OCI_ATTR_ROWID = 19,
  OCI_ATTR_STMT_TYPE = 24,
  OCI_ATTR_NUM_DML_ERRORS = 73,  // with OCI_BATCH_ERRORS; OCIParamGet on the error handle gives them
  OCI_ATTR_DML_ROW_OFFSET = 74,  // of such an error
  OCI_ATTR_PARSE_ERROR_OFFSET = 129,
  OCI_ATTR_STMT_STATE = 182,
  OCI_ATTR_IMPLICIT_RESULT_COUNT = 463,
  // environment, LOB locator
  OCI_ATTR_ENV_UTF16 = 209,
  OCI_ATTR_LOBEMPTY = 45,
  // described objects
  OCI_ATTR_NUM_PARAMS = 121,
  OCI_ATTR_PARAM = 124
};

enum TOCIStmtState : uint32_t { OCI_STMT_STATE_INITIALIZED = 1, OCI_STMT_STATE_EXECUTED = 2 };

enum TOCIStmtType : uint16_t {
  OCI_STMT_UNKNOWN = 0,
  OCI_STMT_SELECT = 1,
  OCI_STMT_UPDATE = 2,
  OCI_STMT_DELETE = 3,
  OCI_STMT_INSERT = 4,
  OCI_STMT_CREATE = 5,
  OCI_STMT_DROP = 6,
  OCI_STMT_ALTER = 7,
  OCI_STMT_BEGIN = 8,
  OCI_STMT_DECLARE = 9,
  OCI_STMT_EXPLAIN = 10
};

}  // namespace tervak
