import { errorWithText } from '../error-text.ts'

/** In UTF-16 code units. */
export const MIN_PASSWORD_LENGTH = 8

/** Throws if a new password for the account is too short. */
export function assertNewPassword(password: string): void {
  if (password.length >= MIN_PASSWORD_LENGTH) return
  throw errorWithText('PASSWORD_TOO_SHORT', { minLength: MIN_PASSWORD_LENGTH })
}
