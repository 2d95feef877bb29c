/*
 * Holds the signed-in state of a profile in memory and keeps it in step with the stored account
 * record. The record is read once, on first use; from then on `#take` copies each saved change
 * into `#account` and the session, and `#attachEngine` builds the sync engine on top of them.
 * Steps that replace or remove the account drop the engine first, so that it does not work on a
 * record that is being changed. A new sign-in is saved as joining, and stays so until the local
 * vaults have been taken into the account.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { AccountStatus } from '#core-model/account/account-records'
import type { SyncReport, SyncState } from '#core-model/account/sync-records'
import { Emitter } from '#core-model/emitter'
import { errorWithText } from '#core-model/error-text'
import { isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import type { Settings } from '#core-model/settings/settings'
import { TaskQueue } from '#core-model/task-queue'
import { formatClientHeader } from '#contract/api/route'
import type { DeviceInfo, KdfParams } from '#contract/api/values'
import { type AccountKeys, type KdfCost, kdfCostForPlatform, kdfFloorFor } from '#crypto/kdf'
import type {
  PresenceMessage,
  RealtimePort,
  RelayPort,
  RelaySocket,
  RelayTerms,
  SyncContext,
} from '#services/account/sync-ports'
import { type ApiClient, createApiClient } from '../client/api-client.ts'
import { NETWORK, toVelmarchError } from '../client/errors.ts'
import { type Fetch, type ServerFetch, serverFetch } from '../client/server-fetch.ts'
import { SessionKeys } from '../client/session-keys.ts'
import type { EngineTiming, SyncEngine } from '../items/context.ts'
import { detachAccount } from '../items/detach.ts'
import { ACCOUNT_META, lastAccount } from '../items/kept-vaults.ts'
import { createSyncEngine } from '../items/sync-engine.ts'
import { webSocketConnect, wsTicket } from '../items/realtime.ts'
import { recreateLostVaults } from '../team-flows/lost-vaults.ts'
import { sealMissingKeys } from '../team-flows/missing-keys.ts'
import { noteProposals } from '../team-flows/proposals.ts'
import { resendLostKeys, resumePendingRotations } from '../team-flows/rotation.ts'
import { sendAttestations } from '../team-trust/attest.ts'
import type { TrustState } from '../team-trust/state.ts'
import { openRelaySocket, relayUrl } from '../items/relay.ts'
import type { AccountContext } from './context.ts'
import { joinLocalVaults } from './join.ts'
import { type AccountMeta, decodeUserKeys, profileOf, readAccount } from './record.ts'

const logger = createLogger('core-sync')

/** Kept until the account is removed from this device. */
const DEVICE_ID_META = 'sync.deviceId'
/** A server that does not respond must not prevent signing out. */
const LOGOUT_WAIT_MS = 5000

export interface AccountClientOptions extends SyncContext {
  deviceName: string
  /** The platform name that is sent to the server. */
  platform: string
  appVersion: string
  /**
   * Carries the API calls and the ticket requests. Relay sockets are opened without it.
   */
  fetch?: Fetch | undefined
  /** Overrides the platform's default. */
  kdfCost?: KdfCost | undefined
  timing?: Partial<EngineTiming> | undefined
}

/**
 * The account of one profile: its session, its keys and its sync engine. After the account has ended, the profile
 * creates a new client.
 */
export class AccountClient implements AccountContext, RealtimePort, RelayPort {
  readonly store
  readonly crypto
  readonly session: SessionKeys
  readonly kdfCost: KdfCost
  readonly kdfFloor: KdfCost
  readonly clock = Date.now

  readonly #options: AccountClientOptions
  readonly #states = new Emitter<[SyncState]>(logger.warn, 'sync state listener failed')
  readonly #presence = new Emitter<[PresenceMessage]>(logger.warn, 'presence listener failed')
  /** The latest presence message of the open connection for each vault, because the server does not repeat them. */
  readonly #present = new Map<string, PresenceMessage>()
  readonly #opened = new Emitter(logger.warn, 'realtime listener failed')
  readonly #joins = new TaskQueue()
  /**
   * The copy in memory of the stored record. It is replaced as a whole and not changed in place:
   * `#readProfile` compares references to notice a change.
   */
  #account: AccountMeta | undefined
  #loaded: Promise<void> | undefined
  #engine: SyncEngine | undefined
  /**
   * Outlives a single engine: one that is attached after a sign-in or a pause starts by itself if
   * this is set.
   */
  #isRunning = false

  constructor(options: AccountClientOptions) {
    const { store, crypto, platform, kdfCost } = options
    this.#options = options
    this.store = store
    this.crypto = crypto
    this.session = new SessionKeys(store)
    this.kdfCost = kdfCost ?? kdfCostForPlatform(platform)
    // Gets the override itself, not the resolved cost, so it receives undefined where the
    // platform's default applies.
    this.kdfFloor = kdfFloorFor(kdfCost)
  }

  async status(): Promise<AccountStatus> {
    await this.#load()
    if (!this.#account) return { mode: 'local', locked: false, last: await lastAccount(this.store) }
    const { serverUrl, needsPassword, userId, email, name, totpEnabled, handle, ...flags } = this.#account
    // `flags` still holds the token and the keys of the account, so only these two are picked from
    // it for the result.
    const { emailVerified, canVerifyEmail } = flags
    const user = { id: userId, email, name, totpEnabled, handle, emailVerified, canVerifyEmail }
    return { mode: 'account', serverUrl, user, locked: needsPassword }
  }

  async start(): Promise<void> {
    this.#isRunning = true
    await this.#load()
    // The flag is set before the load, so that an engine attached by it starts. It is checked
    // again here because `stop` may have been called during the wait.
    if (this.#isRunning) this.#engine?.start()
  }

  stop(): void {
    this.#isRunning = false
    this.#engine?.stop()
  }

  get settings(): Settings {
    return this.#options.settings()
  }

  engine(): SyncEngine | undefined {
    return this.#engine
  }

  /**
   * Also throws while `endSync` runs its step, since the engine is gone then although the account
   * may still be there.
   */
  async requireEngine(): Promise<SyncEngine> {
    await this.#load()
    if (!this.#engine) throw notSignedIn()
    return this.#engine
  }

  async trust(): Promise<TrustState> {
    return (await this.requireEngine()).trust
  }

  onState(listener: (state: SyncState) => void): () => void {
    return this.#states.on(listener)
  }

  async syncNow(): Promise<SyncReport> {
    const engine = await this.requireEngine()
    engine.markVaultsStale()
    return engine.syncNow()
  }

  sendPresence(vaultId: string, entityIds: string[]): boolean {
    return this.#engine?.sendPresence(vaultId, entityIds) ?? false
  }

  onPresence(listener: (message: PresenceMessage) => void): () => void {
    // Replays what is known before subscribing: with messages for two vaults, the listener is
    // called twice before it gets its unsubscribe function.
    for (const message of this.#present.values()) listener(message)
    return this.#presence.on(listener)
  }

  onRealtimeOpen(listener: () => void): () => void {
    return this.#opened.on(listener)
  }

  async openRelay(shareSessionId: string, terms?: RelayTerms): Promise<RelaySocket> {
    const { serverUrl, token } = await this.account()
    const auth = await wsTicket(serverUrl, token, this.#options.fetch)
    // A failure to get the ticket is thrown as it is, with or without terms. Only a failed socket
    // is reported as an ended share, and only if there are no terms.
    const opening = openRelaySocket(relayUrl(serverUrl, shareSessionId, auth, terms))
    if (terms) return opening
    return opening.catch(() => {
      // The server can be reached, since it has just issued the ticket.
      throw errorWithText('SHARE_CONNECT_FAILED_ended')
    })
  }

  async account(): Promise<AccountMeta> {
    await this.#load()
    if (!this.#account) throw notSignedIn()
    return this.#account
  }

  async api(): Promise<ApiClient> {
    const { serverUrl } = await this.account()
    return this.#apiOf(serverUrl)
  }

  /**
   * The token is fixed and independent of `#account`, so this also works before an account exists
   * and after it has been removed.
   */
  apiAt(serverUrl: string, token?: string): ApiClient {
    return this.#connect(serverUrl, () => token)
  }

  fetchAt(serverUrl: string): ServerFetch {
    return serverFetch(serverUrl, this.#options.fetch)
  }

  async knownKdf(email: string, serverUrl: string): Promise<KdfParams | undefined> {
    await this.#load()
    const known = this.#account
    // Both must match exactly: the same email on another server, or one that differs in letter
    // case, gives undefined.
    return known?.email === email && known.serverUrl === serverUrl ? known.kdf : undefined
  }

  async device(): Promise<DeviceInfo> {
    const { deviceName: name, platform } = this.#options
    // Reading and creating share one transaction, so that two first calls at the same time do not
    // end up with different ids.
    const id = await this.store.transaction(async ({ meta }) => {
      const saved = await meta.get(DEVICE_ID_META)
      if (typeof saved === 'string') return saved
      const made = newId()
      await meta.set(DEVICE_ID_META, made)
      return made
    })
    return { id, name, platform }
  }

  update(change: Partial<AccountMeta>): Promise<AccountMeta> {
    return this.store.transaction(async ({ meta }) => {
      // The account may have been removed while the server answered, and must not be saved again.
      if (!this.#account || !(await meta.get(ACCOUNT_META))) throw notSignedIn()
      // Starts from the copy in memory, which the previous update has already replaced within its
      // own transaction. So `{ needsPassword: true }` followed by `{ isJoining: false }` keeps
      // both changes.
      const changed = { ...this.#account, ...change }
      await meta.set(ACCOUNT_META, changed)
      this.#take(changed)
      return changed
    })
  }

  async establish(account: AccountMeta, keys: AccountKeys): Promise<AccountStatus> {
    await this.#load()
    await this.#options.whileSigningIn(async () => {
      this.#dropEngine()
      // Signing in again as the same user skips this: the record and the keys are replaced, but
      // the vaults stay attached and no snapshot is taken.
      if (this.#account && this.#account.userId !== account.userId) {
        // Not awaited, so a slow server does not delay the sign-in. The old account is passed
        // along because `#leave` removes it from memory.
        void this.#endSession(this.#account)
        await this.#options.guard.snapshot('sign-out').catch((error: unknown) => {
          logger.error('no snapshot before another account signs in', { error })
        })
        await this.#leave()
      }
      // Saved together with the account, so that a join that was cut short is still known to be
      // due after a restart.
      const joining = { ...account, isJoining: true }
      await this.store.transaction(async ({ meta }) => {
        // From now on `device` must return the id under which the server knows this sign-in, not
        // one made earlier.
        await meta.set(DEVICE_ID_META, account.deviceId)
        await meta.set(ACCOUNT_META, joining)
      })
      this.#take(joining)
      // Must follow `#leave`, which clears the session.
      this.holdKeys(keys)
      const engine = this.#attachEngine(joining)
      await this.#join(engine).catch((error: unknown) => {
        logger.warn('local data has not joined the account yet', { error })
      })
    })
    return this.status()
  }

  holdKeys({ kek, authKey }: AccountKeys): void {
    // Copies, so that the caller can overwrite its own buffers without changing the keys of the
    // session.
    this.session.kek = new Uint8Array(kek)
    this.session.authKey = new Uint8Array(authKey)
  }

  /**
   * For steps after which the same account goes on. `endSync` resumes only if its step fails.
   */
  async withoutSync<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = await this.endSync(step)
    this.#resumeSync()
    return result
  }

  async endSync<Result>(step: () => Promise<Result>): Promise<Result> {
    this.#dropEngine()
    try {
      return await step()
    } catch (error) {
      // Does nothing if the step had already removed the account before it failed.
      this.#resumeSync()
      throw error
    }
  }

  /** Removes the account from this device, which keeps the personal vault. The server is told if it can be reached. */
  async logout(): Promise<void> {
    await this.#load()
    // Kept here because `#leave` clears the field, while the server still needs the token to end
    // the session.
    const account = this.#account
    if (!account) return
    // Comes first: if it fails, the account goes on as before.
    await this.endSync(() => this.#leave())
    // The request is not cancelled after five seconds, only no longer waited for. With `ref:
    // false`, the timer does not keep the process alive.
    await Promise.race([this.#endSession(account), delay(LOGOUT_WAIT_MS, undefined, { ref: false })])
    await this.#options.onWipe()
  }

  async #endSession({ serverUrl, token }: AccountMeta): Promise<void> {
    await this.apiAt(serverUrl, token)
      ['auth.logout']({ body: {} })
      .catch((error: unknown) => {
        logger.warn('the server did not hear of the sign-out', { code: toVelmarchError(error).code })
      })
  }

  async #leave(): Promise<void> {
    // Comes before the memory is cleared: if it throws, `#account` is still set and `endSync` can
    // attach a new engine.
    await detachAccount(this.store)
    this.#account = undefined
    this.session.clear()
  }

  #load(): Promise<void> {
    // Callers at the same time share one read, so only one engine is attached. The store is not
    // read again later, so whoever writes the record must also call `#take`.
    return (this.#loaded ??= readAccount(this.store).then((account) => {
      if (!account) return
      this.#take(account)
      this.#attachEngine(account)
    }))
  }

  #take(account: AccountMeta): void {
    const { userId, userKeys, needsPassword } = account
    this.#account = account
    // Leaves `kek` and `authKey` alone, so an update of the profile does not lose the keys from
    // the password.
    Object.assign(this.session, { userId, userKeys: decodeUserKeys(userKeys), needsPassword })
  }

  /**
   * Another device may have changed the profile. If this one did not know about a new second factor, it would never ask
   * for its code.
   */
  async #readProfile(): Promise<void> {
    const known = await this.account()
    const user = await (await this.api())['account.get']()
    // If it was changed here in the meantime, that is newer.
    if (this.#account !== known || user.id !== known.userId) return
    const profile = profileOf(user)
    // The profile is laid over the known record, so an answer that brings nothing new causes no
    // write.
    if (!isDeepStrictEqual({ ...known, ...profile }, known)) await this.update(profile)
  }

  #dropEngine(): void {
    // Presence belongs to the connection of this engine and would otherwise be replayed to new
    // listeners.
    this.#present.clear()
    this.#engine?.dispose()
    this.#engine = undefined
  }

  #resumeSync(): void {
    // The step may have attached an engine itself, and a second one must not run beside it.
    if (this.#account && !this.#engine) this.#attachEngine(this.#account)
  }

  /**
   * The callbacks below use `engine`, which has no value until `createSyncEngine` returns, so they
   * must not be called while it runs.
   */
  #attachEngine({ serverUrl }: AccountMeta): SyncEngine {
    const { store, crypto, session } = this
    const { settings, guard, appVersion, fetch, timing, onWipe } = this.#options
    const engine = createSyncEngine({
      store,
      crypto,
      session,
      settings,
      guard,
      serverUrl,
      appVersion,
      timing,
      api: this.#apiOf(serverUrl),
      deviceId: async () => (await this.device()).id,
      // Asks without a token, so the answer does not depend on the session. Only the salt counts:
      // the stored one coming back means true, a different one false.
      isAccountKnown: async () => {
        const { email, kdf: known } = await this.account()
        // For an unknown address, the server makes up a salt.
        const { kdf } = await this.apiAt(serverUrl)['auth.prelogin']({ body: { email } })
        return kdf.salt === known.salt
      },
      realtime: webSocketConnect(serverUrl, async () => {
        // Read for each ticket, not captured, so that a later token is used. Without an account
        // there is none, and no ticket is requested.
        const token = this.#account?.token
        if (token === undefined) return undefined
        return wsTicket(serverUrl, token, fetch).catch((error: unknown) => {
          // The session may have ended. A sync run finds out why.
          if (!isVelmarchError(error, NETWORK)) void engine.syncNow()
          // Thrown on in either case, so that the connection attempt fails. An unreachable server
          // does not cause a sync run.
          throw error
        })
      }),
      beforeItems: () => this.#join(engine),
      afterTrustRefresh: async (vaults) => {
        const tendTeams = async () => {
          const { trust } = engine
          await resumePendingRotations(trust, vaults)
          await resendLostKeys(trust, vaults)
          const isRecreated = await recreateLostVaults(trust, vaults)
          // `sealMissingKeys` stands first so that it runs in either case: after `isRecreated`, it
          // would be skipped whenever a vault was recreated.
          if ((await sealMissingKeys(trust, vaults)) || isRecreated) {
            engine.markVaultsStale()
            // Not awaited, so that the steps below do not wait for a whole run.
            void engine.syncNow()
          }
          await sendAttestations(trust, 'sync')
          await noteProposals(trust)
        }
        // The profile is read beside the team work. If either fails, the callback fails, but the
        // other still goes on.
        await Promise.all([tendTeams(), this.#readProfile()])
      },
      // If saving fails, the server will report it again after the next start.
      onNeedsPassword: (needsPassword) =>
        this.update({ needsPassword }).catch((error: unknown) => {
          logger.warn('whether the password is needed was not noted', { code: toVelmarchError(error).code })
        }),
      onWipe: (code) => {
        // Cleared before the profile is told, so that `status` and `requireEngine` already find no
        // account. `#loaded` stays set, so the record is not read again.
        this.#account = this.#engine = undefined
        return onWipe(code)
      },
    })
    this.#engine = engine
    engine.onState((state) => {
      // After the account has ended, the profile itself reports that.
      if (this.session.userId) this.#states.emit(state)
    })
    engine.onPresence((message) => {
      // Stored before it is emitted, so that a listener added during the emit finds this message
      // too. A newer message replaces the one for the same vault.
      this.#present.set(message.vaultId, message)
      this.#presence.emit(message)
    })
    engine.onRealtimeOpen(() => {
      // Must come before the emit: a listener that subscribes to presence in response would
      // otherwise get messages of the previous connection.
      this.#present.clear()
      this.#opened.emit()
    })
    // Comes after the listeners are in place, so that they miss nothing the start brings about.
    if (this.#isRunning) engine.start()
    return engine
  }

  /** If the server cannot be reached after the sign-in, the first run that reaches it does this. */
  #join(engine: SyncEngine): Promise<void> {
    return this.#joins.run(async () => {
      // Both the sign-in and each run's `beforeItems` come here. Whichever is second finds the
      // flag cleared and has nothing to do.
      if (!this.#account?.isJoining) return
      await engine.refreshVaults()
      // Another account may have signed in meanwhile.
      if (this.#engine !== engine) return
      await joinLocalVaults(this.store)
      // Cleared only after the join. If the app ends between the two, the join is repeated, so
      // `joinLocalVaults` must bear running twice.
      await this.update({ isJoining: false })
    })
  }

  /** Uses the current session, as long as the account still belongs to this server. */
  #apiOf(serverUrl: string): ApiClient {
    return this.#connect(serverUrl, () => (this.#account?.serverUrl === serverUrl ? this.#account.token : undefined))
  }

  /**
   * Takes a function instead of a token, so that a client held for long, such as the engine's, can
   * follow a change of the account.
   */
  #connect(serverUrl: string, getToken: () => string | undefined): ApiClient {
    const { appVersion, fetch } = this.#options
    return createApiClient({ baseUrl: serverUrl, getToken, fetch, client: formatClientHeader('desktop', appVersion) })
  }
}

const notSignedIn = () => errorWithText('NOT_SIGNED_IN')
