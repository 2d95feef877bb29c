import { userInfo } from 'node:os'

/** The login name that ssh uses if none is configured. */
export function loginName(): string {
  try {
    return userInfo().username
  } catch {
    // The account has no entry in the user database, as in some containers.
    return process.env['USER'] ?? ''
  }
}
