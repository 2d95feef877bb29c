import type { UserView } from '#contract/api/account'
import { KdfParams } from '#contract/api/values'
import type { ServerContext } from '../handler.ts'

/** Email addresses are compared without regard to case, or to how an accent was typed. */
export const emailKey = (email: string): string => email.normalize().toLowerCase()

/** An account as its owner sees it. */
export function viewUser({ database, config }: ServerContext, userId: string): UserView {
  const user = database.get<{
    id: string
    email: string
    name: string
    handle: string | null
    createdAt: number
    hasTotp: number
    isVerified: number
  }>(
    `SELECT id, email, name, handle, created_at AS createdAt, totp_secret IS NOT NULL AS hasTotp,
       email_verified AS isVerified
     FROM users WHERE id = ?`,
    userId,
  )
  if (!user) throw new Error('a session without an account')
  const { hasTotp, isVerified, ...rest } = user
  return { ...rest, totpEnabled: hasTotp === 1, emailVerified: isVerified === 1, canVerifyEmail: config.mail !== null }
}

/** The person has read mail that was sent to the account's address. */
export function markEmailVerified({ database }: Pick<ServerContext, 'database'>, userId: string): void {
  database.run('UPDATE users SET email_verified = 1 WHERE id = ?', userId)
}

/** The parameters that turn the account's password into its keys. */
export function kdfOf({ database }: ServerContext, userId: string): KdfParams {
  const user = database.get<{ kdf: string }>('SELECT kdf FROM users WHERE id = ?', userId)
  return KdfParams.parse(JSON.parse(user?.kdf ?? ''))
}
