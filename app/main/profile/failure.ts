/*
 * Turns whatever was thrown while a profile opened into a reason, a code and texts to show. The
 * code is read from the error first, then matched against a table of patterns.
 */
import type { ProfileFailureView } from '#contract/ipc/views/profiles'
import { messageOf } from '#core-model/errors'

/** Why a profile did not open. */
export interface ProfileFailure extends ProfileFailureView {
  step: 'secrets' | 'database'
  stack: string
}

const DISK_CODES = 'EACCES|EPERM|EBUSY|EIO|ENOSPC|EROFS|EMFILE|ENFILE|ENOTDIR|EISDIR'

/**
 * The first match wins, and the patterns are anchored to the whole code. SQLITE_IOERR_READ, for
 * example, gives 'disk'.
 */
const REASONS: readonly (readonly [ProfileFailure['reason'], RegExp])[] = [
  ['disk', new RegExp(`^(${DISK_CODES}|SQLITE_(CANTOPEN|READONLY|FULL|IOERR.*))$`)],
  ['keychain', /^SECRET_STORE_UNAVAILABLE$/],
  ['secrets-corrupt', /^SECRET_STORE_CORRUPT$/],
  ['database-corrupt', /^SQLITE_(NOTADB|CORRUPT.*)$/],
  ['newer', /^STORE_NEWER$/],
  ['key-mismatch', /^CRYPTO_(DECRYPT_FAILED|UNKNOWN_KEY_VERSION)$/],
]

export function classifyProfileFailure(error: unknown, step: ProfileFailure['step']): ProfileFailure {
  const [code, detail] = [codeOf(error), messageOf(error)]
  // Without a match the empty array leaves `reason` at its default, 'unknown'.
  const [reason = 'unknown'] = REASONS.find(([, codes]) => codes.test(code)) ?? []
  return { reason, code, detail, step, stack: (error instanceof Error && error.stack) || detail }
}

export function codeOf(error: unknown): string {
  // `Object()` turns null and undefined into an empty object, which can be destructured without
  // throwing.
  const { code }: { code?: unknown } = Object(error)
  if (typeof code === 'string' && code !== '') return code
  return error instanceof Error ? error.name : 'UNKNOWN'
}
