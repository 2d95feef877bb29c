import { VelmarchError } from '../errors.ts'

/** In UTF-16 code units. */
export const MIN_PASSWORD_LENGTH = 8

/** Throws if a new password for the account is too short. */
export function assertNewPassword(password: string): void {
  if (password.length >= MIN_PASSWORD_LENGTH) return
  throw new VelmarchError('PASSWORD_TOO_SHORT', `Use at least ${MIN_PASSWORD_LENGTH} characters.`, {
    minLength: MIN_PASSWORD_LENGTH,
  })
}
