/*
 * Builds the object through which the account is signed in, changed and queried, by merging groups
 * of operations that share one `client` and keep no state of their own. Operations that send a
 * request themselves ask the client for the account or its API when they are called, and so use
 * the session of that moment. Answers that change the profile are also saved on the device, and
 * changes that can affect teams mark the engine's trust state, in some cases followed by a sync
 * run. Key lists and audit exports use plain fetch, as their answers are read as text or passed on
 * as a stream.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { cleanDeviceName } from '#core-model/files/names'
import type { UserView } from '#contract/api/account'
import { API_PREFIX } from '#contract/api/route'
import type { AccountPort } from '#services/account/account'
import { readJson, refusal } from '../client/errors.ts'
import { unsentInTeams } from '../items/refused.ts'
import type { AccountClient } from './client.ts'
import { askKdf, askOwnKdf } from './kdf.ts'
import { type AccountMeta, emailFlagsOf, profileOf } from './record.ts'
import { changePassword, reauthBody, resetAccount, startPasskeyRegistration } from './password.ts'
import { createRecoveryKit, disableRecoveryKit, recoverWithKit } from './recovery.ts'
import { login, signup, ssoLogin, ssoSignup, unlock } from './sign-in.ts'
import type { TeamChange } from './team-changes.ts'
import type { OversightOperation } from './team-oversight.ts'
import type { TeamSigning } from './team-signing.ts'
import { trustOperations } from './trust.ts'

/** A person who logs out waits no longer for the server. */
const SEND_WAIT_MS = 5000

/** All operations of the account, except for changes of its teams. */
export const accountOperations = (
  client: AccountClient,
): Omit<AccountPort, TeamChange | TeamSigning | OversightOperation> => ({
  ...signInOperations(client),
  ...profileOperations(client),
  ...deviceOperations(client),
  ...passkeyOperations(client),
  ...vaultOperations(client),
  ...trustOperations(client),
})

const signInOperations = (client: AccountClient) =>
  ({
    status: () => client.status(),
    kdfFloor: () => client.kdfFloor,
    signup: (input) => signup(client, input),
    login: (input) => login(client, input),
    ssoSignup: (input) => ssoSignup(client, input),
    ssoLogin: (input) => ssoLogin(client, input),
    unlock: (password, proofs) => unlock(client, password, proofs),
    changePassword: (current, next) => changePassword(client, current, next),
    resetAccount: (password) => resetAccount(client, password),
    recoverWithKit: (input) => recoverWithKit(client, input),
    createRecoveryKit: (password) => createRecoveryKit(client, password),
    disableRecoveryKit: (password) => disableRecoveryKit(client, password),
    recoveryStatus: async () => (await client.api())['account.recovery.get'](),

    'auth.prelogin': async ({ email }) => {
      // For the person's own address, the answer is also compared with the saved parameters, and
      // an address that was changed on another device is followed. For another address there is
      // nothing saved here to compare with, so only the floor applies.
      const isOwn = (await client.account()).email === email
      return { kdf: await (isOwn ? askOwnKdf(client) : askKdf(await client.api(), email, client.kdfFloor)) }
    },
    'auth.logout': () => client.logout(),
    sessionInfo: async () => (await client.api())['auth.session.get'](),
    stepUp: async (proof) => {
      // A passkey ticket is sent as it is. Another proof must first be turned into a request body,
      // and if that fails, no step-up is requested.
      const body = 'passkeyTicket' in proof ? proof : await reauthBody(client, proof)
      const steppedUp = await (await client.api())['auth.stepUp']({ body })
      readVaultsAgain(client)
      return steppedUp
    },
  }) satisfies Partial<AccountPort>

/** A team may require a second factor, and the server closes its vaults to sessions without one. */
function readVaultsAgain(client: AccountClient): void {
  // Marked before the sync run starts, so that this run already finds the mark. Without an engine
  // there is nothing to mark.
  client.engine()?.trust.markChanged()
  // Neither awaited nor allowed to reject: the server has already accepted the step-up or the
  // two-factor change, and a failed sync must not make that look like a failure.
  void client.syncNow().catch(() => undefined)
}

function profileOperations(client: AccountClient) {
  const teamsChanged = () => client.engine()?.trust.markChanged()

  /** Saves a change, unless another account has signed in meanwhile. */
  async function remember({ id }: UserView, change: Partial<AccountMeta>) {
    // Compared by id, because the address may be just what the request has changed.
    if ((await client.account()).userId === id) await client.update(change)
  }

  /**
   * Errors are ignored: the server has made the change, and its response has recovery codes that are shown only once.
   */
  const rememberTwoFactor = (totpEnabled: boolean) => client.update({ totpEnabled }).catch(() => undefined)

  return {
    'account.get': async () => {
      const user = await (await client.api())['account.get']()
      await remember(user, profileOf(user))
      return user
    },
    'account.patch': async (body) => {
      const user = await (await client.api())['account.patch']({ body })
      // Comes before the save, so that the mark is set even if saving fails. Unlike
      // `readVaultsAgain`, this starts no sync run.
      teamsChanged()
      // Leaves the saved two-factor flag alone. It is written by `account.get` and by enabling or
      // disabling the second factor.
      const { totpEnabled: _, ...change } = profileOf(user)
      await remember(user, change)
      return user
    },
    'account.email.verify.start': async () => (await client.api())['account.email.verify.start']({ body: {} }),
    'account.email.verify': async (body) => {
      const user = await (await client.api())['account.email.verify']({ body })
      teamsChanged()
      await remember(user, emailFlagsOf(user))
      return user
    },
    'account.twoFactor.setup': async () => (await client.api())['account.twoFactor.setup']({ body: {} }),
    'account.twoFactor.enable': async (body) => {
      const enabled = await (await client.api())['account.twoFactor.enable']({ body })
      await rememberTwoFactor(true)
      readVaultsAgain(client)
      return enabled
    },
    'account.twoFactor.disable': async (body) => {
      await (await client.api())['account.twoFactor.disable']({ body })
      await rememberTwoFactor(false)
      readVaultsAgain(client)
    },
    'account.delete': async (body) => {
      // Fetched outside the step, so that a call without a signed-in account rejects before sync
      // is stopped. If the deletion itself fails, `endSync` lets sync continue.
      const api = await client.api()
      return client.endSync(() => api['account.delete']({ body }))
    },
  } satisfies Partial<AccountPort>
}

const deviceOperations = (client: AccountClient) =>
  ({
    'devices.list': async () => {
      const devices = await (await client.api())['devices.list']()
      return devices.map((device) => ({ ...device, name: cleanDeviceName(device.name) }))
    },
    'devices.revoke': async (params) => (await client.api())['devices.revoke']({ params }),
    'devices.currentSshKeys.put': async (body) => (await client.api())['devices.currentSshKeys.put']({ body }),
    'devices.handleKeys.get': async ({ handle }) => {
      const { serverUrl } = await client.account()
      // The encoding keeps the handle within one segment of the path: `a/b` becomes `a%2Fb`. No
      // token is passed along.
      const response = await client.fetchAt(serverUrl)(`${API_PREFIX}/k/${encodeURIComponent(handle)}`, {})
      // A body can be read only once, so this text serves both as the result and as the source of
      // the error details.
      const text = await response.text()
      if (response.ok) return text
      throw refusal(serverUrl, response, readJson(text))
    },
  }) satisfies Partial<AccountPort>

const passkeyOperations = (client: AccountClient) =>
  ({
    passkeys: async () => (await (await client.api())['account.passkeys.list']()).passkeys,
    startPasskeyRegistration: (redirectUri, reauth) => startPasskeyRegistration(client, redirectUri, reauth),
    finishPasskeyRegistration: async (body) => (await client.api())['account.passkeys.register.finish']({ body }),
    renamePasskey: async (id, name) =>
      (await client.api())['account.passkeys.rename']({ params: { id }, body: { name } }),
    removePasskey: async (id, reauth) => {
      const body = await reauthBody(client, reauth)
      await (await client.api())['account.passkeys.delete']({ params: { id }, body })
    },
  }) satisfies Partial<AccountPort>

const vaultOperations = (client: AccountClient) =>
  ({
    syncNow: () => client.syncNow(),
    unsentChanges: async () => {
      // The catch belongs to the promise itself, because a run that loses the race below may still
      // fail later, when nobody is waiting for it. A run that fails early just ends the wait.
      const sync = client.syncNow().catch(() => undefined)
      // Losing the race does not cancel the sync run. With `ref: false`, a timer that is left over
      // does not keep the process alive.
      await Promise.race([sync, delay(SEND_WAIT_MS, undefined, { ref: false })])
      // Read after the wait, so that what was sent in the meantime no longer counts.
      return unsentInTeams(client.store)
    },
    downloadLog: async (...log) => (await client.requireEngine()).downloadLog(...log),
    resolveHeld: async (choice) => (await client.requireEngine()).resolveHeld(choice),
    'ai.complete': async (body) => (await client.api())['ai.complete']({ body }),
    'teams.audit.get': async (params, query) => (await client.api())['teams.audit.get']({ params, query }),
    exportTeamAudit: async (teamId, { format, from, to, types = [] }) => {
      // The address and the token come from the same record, so the token goes to no server but
      // its own.
      const { serverUrl, token } = await client.account()
      // A `from` of 0 is kept, as only undefined is left out, and so is an empty list of types.
      // For example, `from` 0 with the types `a` and `b` adds `from=0&types=a%2Cb`.
      const query = new URLSearchParams({ format })
      if (from !== undefined) query.set('from', String(from))
      if (to !== undefined) query.set('to', String(to))
      if (types.length > 0) query.set('types', types.join(','))
      const path = `${API_PREFIX}/teams/${encodeURIComponent(teamId)}/audit/export?${query.toString()}`
      const response = await client.fetchAt(serverUrl)(path, { headers: { authorization: `Bearer ${token}` } })
      // The pipe reads at once: if the response were collected before its body is read, the body would end early.
      if (response.ok && response.body) return response.body.pipeThrough(new TransformStream())
      // If the body cannot be read either, that error is dropped in favor of the refusal, which
      // still has the response.
      throw refusal(serverUrl, response, readJson(await response.text().catch(() => '')))
    },
  }) satisfies Partial<AccountPort>
