import { userInfo } from 'node:os'

/** Who ssh logs in as where nothing names a user. */
export function loginName(): string {
  try {
    return userInfo().username
  } catch {
    // An account without an entry in the user database, as in some containers.
    return process.env['USER'] ?? ''
  }
}
