interface ErrorRecord {
  code: string
  message?: string | null | undefined
  details?: unknown
}

/**
 * The application's error type. Its code is preserved across processes and in windows. One that people can cause or meet
 * is made with `errorWithText`, all others with `internalError`.
 */
export class VelmarchError extends Error {
  readonly code: string
  declare readonly details?: unknown

  protected constructor(code: string, message?: string | null, details?: unknown) {
    super(message ?? code)
    this.name = 'VelmarchError'
    this.code = code
    // An explicit null is kept; only undefined omits the property.
    if (details !== undefined) this.details = details
  }

  /** An error from its record, such as another process sends. */
  static from({ code, message, details }: ErrorRecord): VelmarchError {
    return new VelmarchError(code, message, details)
  }

  toJSON(): { code: string; message: string; details?: unknown } {
    const { code, message } = this
    return 'details' in this ? { code, message, details: this.details } : { code, message }
  }
}

/**
 * Creates an error that only a fault can cause: in this code, in another program or in damaged data. Its message is for
 * developers: in other languages than English, people read a general sentence before it.
 */
export function internalError(code: string, message?: string | null, details?: unknown): VelmarchError {
  return VelmarchError.from({ code, message, details })
}

export const CoreModelErrorCode = { VALIDATION: 'VALIDATION' } as const

export function isVelmarchError(error: unknown, code?: string): error is VelmarchError {
  return error instanceof VelmarchError && (code === undefined || error.code === code)
}

export function messageOf(error: unknown): string {
  // If all addresses of a name fail, Node.js wraps their errors in one without a message.
  if (error instanceof AggregateError && !error.message) return messageOf(error.errors[0])
  return error instanceof Error ? error.message : String(error)
}

/** A missing file or folder: here, and on a host. */
const MISSING: readonly unknown[] = ['ENOENT', 'SFTP_NO_SUCH_FILE']

/** The result, or undefined if the file or folder does not exist. */
export function unlessMissing<Found>(asked: Promise<Found>): Promise<Found | undefined> {
  return asked.catch((error: unknown) => {
    const { code }: { code?: unknown } = Object(error)
    if (!MISSING.includes(code)) throw error
    return undefined
  })
}
