/** Error codes of the chat server that the client handles by name. */
export const Errors = {
  WrongPassword: 14,
  UserNotExist: 17,
  WrongServerVersion: 81,
  ConnectionLimit: 209,
  InvalidToken: 215,
  InvalidTokenAppType: 216,
  Disconnected: 223,
  NetworkError: 224,
  ServerBusy: 312,
  WebServerStopped: 321,
  TooManyAttempts: 406,
  "---": "---",
} as const;

/** Error codes of scripts in the server's web-services node. */
export const nsInternalErrors = {
  TELEGRAM_SCRIPT_NOT_FOUND: 1,
  TELEGRAM_SCRIPT_DISABLED: 2,
  INVALID_SCRIPT_RESULT: 3,
  SCRIPT_TIMED_OUT: 4,
  SCRIPT_SYNTAX: 5,
  SCRIPT_RUNTIME: 6,
  SCRIPT_NO_ONREQUESTBYREST: 7,
  SCRIPT_INVALID_ONREQUESTBYREST: 8,
} as const;
