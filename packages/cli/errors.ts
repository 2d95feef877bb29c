/** All error codes that a response can have. */
export const CLI_ERROR_CODES = [
  'BAD_REQUEST',
  'UNAUTHORIZED',
  'EXPIRED',
  'FORBIDDEN',
  'LOCKED',
  'NOT_FOUND',
  'AMBIGUOUS',
  'FAILED',
] as const
export type CliErrorCode = (typeof CLI_ERROR_CODES)[number]

/** The request does not follow the protocol. */
export class CliProtocolError extends Error {}

/** An expected error of an operation. */
export class CliHandlerError extends Error {
  readonly code: CliErrorCode

  constructor(code: CliErrorCode, message: string) {
    super(message)
    this.code = code
  }
}
