/*
 * Schemas for a single sign-on that runs in steps. Starting returns a state, the exchange trades
 * that state for a ticket and tells whether an account exists, and the ticket then goes into a
 * login or a signup. Both of these answer with the account status.
 */
import { z } from 'zod'
import { AccountStatus } from '#core-model/account/account-records'
import { SsoConfigResponse } from '../../api/sign-in.ts'
import { EpochMs } from '../../api/values.ts'
import { type InvokeTable, Nothing, Password, ServerUrl, secondFactor } from '../conventions.ts'

const OneServer = z.object({ serverUrl: ServerUrl })
/** A sign-in in the browser is identified by the state that the server assigned. */
const OneFlow = z.object({ state: z.string() })
/**
 * The ticket alone is not enough: login and signup also require the email and password. Login adds
 * the second factor and an optional passkey ticket, signup adds a name. An empty ticket is
 * rejected here.
 */
const WithTicket = OneServer.extend({ ssoTicket: z.string().min(1), email: z.string(), password: Password })

export const ssoInvokes = {
  'auth.sso.config': { in: OneServer, out: SsoConfigResponse },
  'auth.sso.start': {
    /** With an organization, starts a team's own sign-in, whose page opens only after "auth.sso.open". */
    in: OneServer.extend({ organization: z.string().optional() }),
    out: OneFlow.extend({
      authorizationUrl: z.string(),
      redirectUri: z.string(),
      expiresAt: EpochMs,
      teamName: z.string().optional(),
      idpHost: z.string().optional(),
    }),
  },
  'auth.sso.open': { in: OneFlow, out: Nothing },
  'auth.sso.exchange': {
    in: OneFlow.extend({ timeoutMs: z.int().min(1).optional() }),
    out: z.object({
      ssoTicket: z.string(),
      expiresAt: EpochMs,
      email: z.string(),
      name: z.string(),
      accountExists: z.boolean(),
    }),
  },
  'auth.sso.cancel': { in: OneFlow, out: Nothing },
  'auth.sso.login': {
    in: WithTicket.extend({ ...secondFactor, passkeyTicket: z.string().optional() }),
    out: AccountStatus,
  },
  'auth.sso.signup': { in: WithTicket.extend({ name: z.string() }), out: AccountStatus },
} satisfies InvokeTable
