/** The application's error type. Its code is preserved across processes and in windows. */
export class VelmarchError extends Error {
  readonly code: string
  declare readonly details?: unknown

  constructor(code: string, message?: string | null, details?: unknown) {
    super(message ?? code)
    this.name = 'VelmarchError'
    this.code = code
    // An explicit null is kept; only undefined omits the property.
    if (details !== undefined) this.details = details
  }

  toJSON(): { code: string; message: string; details?: unknown } {
    const { code, message } = this
    return 'details' in this ? { code, message, details: this.details } : { code, message }
  }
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
