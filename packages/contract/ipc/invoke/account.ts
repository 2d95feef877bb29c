/*
 * Declares what the window may send and what it gets back for accounts, two-factor codes, recovery
 * keys and key publishing: each entry pairs a channel name with an `in` and an `out` schema. Calls
 * that sign a person in or unlock the account reply with `AccountStatus`, the same shape that
 * `account.status` returns. Some calls come in pairs, where the first prepares what the second
 * confirms with a code: `account.verifyEmail.start` and `.confirm`, `account.2fa.setup` and
 * `account.2fa.enable`.
 */
import { z } from 'zod'
import { AccountStatus } from '#core-model/account/account-records'
import { Id } from '#core-model/base'
import { DeviceView, UserView } from '../../api/account.ts'
import { GetSessionResponse } from '../../api/session.ts'
import { EpochMs } from '../../api/values.ts'
import { type InvokeTable, Nothing, Password, ServerUrl, UInt, secondFactor } from '../conventions.ts'

/**
 * Sign-up and login extend this, and `account.restore` takes it as it is, so a required field
 * added here becomes required in all three. `recovery.recover` repeats the server and email
 * instead, because it takes a recovery key and a new password rather than the current one.
 */
const SignIn = z.object({ serverUrl: ServerUrl, email: z.string(), password: Password })
const Code = z.object({ code: z.string() })
/** The word that a person has to type before something is permanently deleted. */
const confirm = z.literal('DELETE')

/**
 * `satisfies` checks the table without widening it, so each channel keeps its own exact types. In
 * `account.stepUp` the strict objects make the two proofs exclusive: an input with both `password`
 * and `passkeyTicket` fits neither branch, whereas plain objects would drop the extra key and
 * accept it. Login and unlock do take a ticket beside the password. `recoveryCodes` must have
 * exactly ten entries, so a reply with nine fails to parse.
 */
export const accountInvokes = {
  'account.status': { in: Nothing, out: AccountStatus },
  'account.signup': {
    in: SignIn.extend({
      name: z.string(),
      inviteToken: z.string().optional(),
      replacesAccount: z.boolean().optional(),
    }),
    out: AccountStatus,
  },
  'account.login': {
    in: SignIn.extend({ ...secondFactor, passkeyTicket: z.string().optional() }),
    out: AccountStatus,
  },
  /**
   * Verifies the password of the signed-in account, after it was changed on another device or when an operation needs
   * it.
   */
  'account.unlock': {
    in: z.object({
      password: Password,
      ...secondFactor,
      passkeyTicket: z.string().optional(),
      /** The account's address, if it was changed together with the password. */
      email: z.string().optional(),
    }),
    out: AccountStatus,
  },
  /** Sends what it can first. Returns the names of items in team vaults whose changes a log-out would remove. */
  'account.unsent': { in: Nothing, out: z.array(z.string()) },
  'account.logout': { in: Nothing, out: Nothing },
  'account.update': {
    in: z.object({
      name: z.string().optional(),
      email: z.string().optional(),
      handle: z.string().optional(),
      /** Required for a new email address or handle. */
      password: z.string().optional(),
    }),
    out: UserView,
  },
  'account.changePassword': { in: z.object({ oldPassword: Password, newPassword: Password }), out: Nothing },
  'account.reset': { in: z.object({ confirm, currentPassword: Password.optional() }), out: Nothing },
  'account.delete': { in: z.object({ confirm, password: Password }), out: z.object({ restorableUntil: EpochMs }) },
  'account.restore': { in: SignIn, out: Nothing },
  'account.safetyNumber': { in: Nothing, out: z.object({ safetyNumber: z.string().nullable() }) },
  'account.verifyEmail.start': { in: Nothing, out: z.object({ expiresAt: EpochMs }) },
  'account.verifyEmail.confirm': { in: Code, out: Nothing },
  'account.2fa.setup': { in: Nothing, out: z.object({ secret: z.string(), otpauthUrl: z.string() }) },
  'account.2fa.enable': {
    in: Code.extend({ password: Password }),
    out: z.object({ recoveryCodes: z.array(z.string()).length(10) }),
  },
  'account.2fa.disable': { in: Code, out: Nothing },
  'account.devices': { in: Nothing, out: z.array(DeviceView) },
  'account.revokeDevice': { in: z.object({ deviceId: Id }), out: Nothing },
  'account.session': { in: Nothing, out: GetSessionResponse },
  'account.stepUp': {
    in: z.union([
      z.strictObject({ password: Password, ...secondFactor }),
      z.strictObject({ passkeyTicket: z.string().min(1) }),
    ]),
    out: z.object({ until: EpochMs }),
  },

  'recovery.status': { in: Nothing, out: z.object({ enabled: z.boolean(), createdAt: EpochMs.nullable() }) },
  'recovery.create': {
    in: z.object({ password: Password }),
    out: z.object({ printable: z.string(), text: z.string(), createdAt: EpochMs }),
  },
  'recovery.disable': { in: z.object({ password: Password }), out: Nothing },
  'recovery.recover': {
    in: z.object({
      serverUrl: ServerUrl,
      email: z.string(),
      recoveryKey: z.string(),
      newPassword: Password,
      ...secondFactor,
      ssoTicket: z.string().optional(),
    }),
    out: AccountStatus,
  },

  'keys.publish': {
    in: z.object({ keyIds: z.array(Id), password: Password }),
    out: z.object({ published: UInt, handle: z.string().nullable(), url: z.string().nullable() }),
  },
} satisfies InvokeTable
