/** The only codes that an answer carries. */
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

/** The request has not the shape that the protocol gives it. */
export class CliProtocolError extends Error {}

/** An operation refuses, for a reason that it expects. */
export class CliHandlerError extends Error {
  readonly code: CliErrorCode

  constructor(code: CliErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/** For the person who makes a token. */
export class CliUsageError extends Error {}
