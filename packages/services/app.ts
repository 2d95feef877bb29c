/*
 * Wires the store and all services of one profile together, and governs the order in which they
 * start and stop. Store changes pass through one emitter, which the services listen to through the
 * shared context; it also announces a complete reread. Opening loads secrets and settings first,
 * then attaches listeners and the lock, and starts account sync last. Closing ends sync first,
 * waits for pending work, and closes the driver at the very end. Tidying is separate, and stops
 * early once closing has begun.
 */
import { isSame } from '#core-model/canonical-json'
import { ENTITY_TYPES } from '#core-model/base'
import { Emitter } from '#core-model/emitter'
import type { DeviceKind } from '#core-model/appearance/fonts'
import { createLogger } from '#core-model/logger'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import { isEditable } from '#core-model/records/rights'
import type { KdfCost } from '#crypto/kdf'
import { stripRowMeta } from './vaults/vault-rules.ts'
import { Store, type StoreOptions } from '#store/store'
import type { ChangeEvent, SqlDriver } from '#store/types'
import { AccountLink } from './account/account-link.ts'
import { CertificateAuthorityService, type CertSigner } from './credentials/certificate-authority.ts'
import { ClipboardService, type PlatformClipboard, scopeOfSecret } from './device/clipboard.ts'
import { forgetDeletedApprovals } from './approvals/approvals.ts'
import { takeOverApprovals } from './approvals/earlier.ts'
import type { EntityService, ImporterPort, ServiceContext } from './context.ts'
import { applyCredentialPolicy, finishCredentialPolicy } from './credentials/credential-policy.ts'
import { SettledTime } from './device/clock.ts'
import { CredentialSecrets, forgetDeletedSecrets } from './credentials/credential-secrets.ts'
import { createEntityService } from './records/entities.ts'
import { ExportService } from './backup/export.ts'
import { HistoryService } from './history/history.ts'
import { hostNamer } from './hosts/host-namer.ts'
import { HostService } from './hosts/hosts.ts'
import { ImportService, type KeyParser } from './import/import.ts'
import { KeyExportService } from './credentials/key-export.ts'
import { KnownHostService } from './known-hosts/known-hosts.ts'
import { AppLock } from './device/lock.ts'
import { accountPeople } from './account/people.ts'
import { PolicyService } from './device/policy.ts'
import { SettingsService } from './device/settings.ts'
import { type SnapshotOptions, SnapshotService } from './snapshots/snapshots.ts'
import type { FolderSyncFactory, FolderSyncPort, SyncFactory, SyncGuard, SyncPort } from './account/sync-ports.ts'
import { bootstrapLocalVault, VaultService } from './vaults/vaults.ts'

const logger = createLogger('core-services')

export interface AppOpenOptions extends StoreOptions {
  deviceName: string
  platform: string
  /** The secrets file is encrypted with a passphrase, which then also unlocks the application. */
  secretStoreFallback: boolean
  importer: ImporterPort
  parseKey?: KeyParser
  signCert?: CertSigner
  /** Without this option, the profile keeps no snapshots. */
  snapshots?: SnapshotOptions
  sync?: SyncFactory
  folderSync: FolderSyncFactory
  clipboard?: PlatformClipboard
  lockKdf?: KdfCost
  backupKdf?: KdfCost
  /** Replaces the policies of the account. */
  policies?: () => Promise<DevicePolicies>
  clock?: () => number
  fontPlatform?: DeviceKind
}

/** An open profile with its store and services. */
export class VelmarchApp {
  readonly deviceName: string
  readonly platform: string
  readonly store: Store
  readonly settings: SettingsService
  readonly policy: PolicyService
  readonly credentialSecrets: CredentialSecrets
  /** For what comes from elsewhere. Whoever writes for the person or for this device says so once, with `by`. */
  readonly entities: EntityService
  readonly hosts: HostService
  readonly hostName: ReturnType<typeof hostNamer>
  readonly knownHosts: KnownHostService
  readonly keys: KeyExportService
  readonly certificateAuthority: CertificateAuthorityService
  readonly history: HistoryService
  readonly importer: ImportService
  readonly exporter: ExportService
  readonly snapshots: SnapshotService
  readonly lock: AppLock
  readonly account: AccountLink['account']
  readonly folderSync: FolderSyncPort
  /** What the account and sync are doing. This class alone decides when they start and end. */
  readonly accountLink: Pick<
    AccountLink,
    'onAccountChange' | 'onAccountEnded' | 'onSyncState' | 'summary' | 'syncState'
  >
  readonly vaults: VaultService
  readonly clipboard: ClipboardService

  readonly #driver: SqlDriver
  readonly #link: AccountLink
  readonly #changes = new Emitter<[ChangeEvent]>(logger.warn, 'entity change listener failed')
  readonly #accessEnds = new Emitter<[vaultId: string]>(logger.warn, 'access listener failed')
  #stopListening: (() => void) | undefined
  /**
   * Keeps the first run, so that later calls to `tidy` share it and closing can wait for it.
   */
  #tidying: Promise<void> | undefined
  readonly #closed = new AbortController()
  /**
   * Doubles as the sign that closing has begun, which `#dropRetiredSettings` looks at before each
   * record.
   */
  #closing: Promise<void> | undefined

  /** If this rejects, the caller has to close the driver; otherwise `close` does. */
  static async open(options: AppOpenOptions): Promise<VelmarchApp> {
    const store = await Store.open(options)
    // Runs before the services exist, as they expect a vault. The result tells `#start` whether
    // this profile is new.
    const isFresh = await bootstrapLocalVault({ store, crypto: options.crypto })
    const app = new VelmarchApp(store, options)
    try {
      await app.#start(isFresh)
    } catch (error) {
      // This is `#stop` and not `close`, because after a rejection the driver still belongs to the
      // caller.
      await app.#stop()
      throw error
    }
    return app
  }

  private constructor(store: Store, options: AppOpenOptions) {
    const { crypto, platform, clock = Date.now } = options
    const settings = new SettingsService({ store, clock }, options.fontPlatform)
    const settled = new SettledTime(store.meta, clock)
    const context: ServiceContext = {
      store,
      crypto,
      platform,
      clock,
      // These are functions so that each use reads the current value; a service that keeps the
      // context never holds outdated settings.
      settledTime: () => settled.now(),
      settings: () => settings.get(),
      policy: (scope) => settings.policyFor(scope),
      // Services listen here rather than at the store, so they also hear `announceAll`, which no
      // write to the store has caused.
      onChange: (listener) => this.#changes.on(listener),
    }
    // The guard can be made this early because its functions look up `this.snapshots` only when
    // they are called.
    const guard = this.syncGuard()

    this.#driver = options.driver
    this.deviceName = options.deviceName
    this.platform = platform
    this.store = store
    this.settings = settings
    // `this.account` is assigned further down, so it has to be read inside the function and not
    // here.
    const policies = options.policies ?? (() => this.account.devicePolicies())
    this.policy = new PolicyService(settings, policies, () => store.listVaults())
    this.credentialSecrets = new CredentialSecrets(context)
    const entities = createEntityService(context, this.credentialSecrets)
    this.entities = entities
    const byPerson = entities.by('person')
    this.hosts = new HostService(entities)
    this.hostName = hostNamer(entities)
    this.knownHosts = new KnownHostService(byPerson, options.importer)
    this.keys = new KeyExportService(entities, () => this.policy.current())
    this.certificateAuthority = new CertificateAuthorityService(byPerson, options.signCert, options.deviceName)
    this.history = new HistoryService(
      entities,
      accountPeople(() => this.account),
    )
    const { importer, parseKey, backupKdf } = options
    // Import and backup export share this hook, so each can ask for a snapshot before it replaces
    // something.
    const beforeImport = () => guard.snapshot('import')
    this.importer = new ImportService(entities, { importer, parseKey, beforeReplace: beforeImport })
    this.exporter = new ExportService(entities, { importer, backupKdf, beforeOverwrite: beforeImport })
    this.snapshots = new SnapshotService(entities, options.snapshots)
    this.lock = new AppLock(
      { ...context, secrets: options.secrets },
      settings,
      options.secretStoreFallback ? 'passphrase' : 'pin',
      options.lockKdf,
    )
    // Previews and a prepared backup are dropped as soon as the application locks. Unlocking does
    // not bring them back.
    this.lock.onChange(({ locked }) => {
      if (!locked) return
      this.importer.forgetPreviews()
      this.exporter.forgetBackup()
    })
    // No ids are listed, since `affectsAll` tells listeners to read everything of these types
    // again.
    const announceAll = () => this.#changes.emit({ types: [...ENTITY_TYPES], ids: [], affectsAll: true })
    this.#link = new AccountLink({
      context,
      guard,
      sync: options.sync,
      folderSync: options.folderSync,
      readPolicies: () => this.policy.refresh(),
      readEverything: async () => {
        // Loading comes before the announcement, so that listeners who react to it find the new
        // secrets and settings.
        await this.#load()
        announceAll()
      },
      onVisibilityChange: announceAll,
    })
    // The same object as `#link`; only the type is narrower, which keeps opening and closing it to
    // this class.
    this.accountLink = this.#link
    this.account = this.#link.account
    this.folderSync = this.#link.folderSync
    this.vaults = new VaultService({
      entities,
      settings,
      // Read at each call, because sync may start or end while the profile is open.
      account: () => this.sync?.account ?? null,
      beforeDeletingLogs: () => guard.snapshot('logging-off'),
    })
    // The delay before clearing depends on where the secret comes from, so the scope is looked up
    // for each copied secret.
    this.clipboard = new ClipboardService(
      options.clipboard,
      async (from) => settings.for(await scopeOfSecret(store, from))['security.clipboardClearSec'],
    )
  }

  /** Called when the person has lost the access to a team's vault. */
  onAccessEnded(listener: (vaultId: string) => void): () => void {
    return this.#accessEnds.on(listener)
  }

  /** Null while account sync does not run. */
  get sync(): SyncPort | null {
    return this.#link.sync
  }

  /** Used by sync to request a snapshot before it removes data. */
  syncGuard(): SyncGuard {
    return {
      // Only snapshots for sync ask for `dedupe`; one before an import or before deleting logs is
      // requested without it.
      snapshot: (reason) => this.snapshots.create(reason, { dedupe: reason === 'sync' }),
      vaultAccessLost: (vaultId) => this.snapshots.forgetVault(vaultId),
      vaultAccessEnded: (vaultId) => this.#accessEnds.emit(vaultId),
    }
  }

  /**
   * Finishes what was interrupted, and removes what is no longer needed. Reads the whole library, so it should
   * wait for the first window.
   */
  tidy(): Promise<void> {
    // The steps run one after another, and a failing one skips those behind it. They get another
    // chance at the next start.
    const run = async () => {
      await finishCredentialPolicy(this.entities.by('device'))
      await forgetDeletedApprovals(this.store)
      await forgetDeletedSecrets(this.entities.context)
      await this.#dropRetiredSettings()
      // Thinning is not awaited, so `#tidying` settles without it. The signal tells it to end when
      // the profile closes.
      void this.history.thinSlowly(this.#closed.signal)
    }
    // The error is caught here because `#stop` awaits this promise, and a failed tidying must not
    // make closing fail.
    return (this.#tidying ??= run().catch((error: unknown) => logger.warn('tidying the library failed', { error })))
  }

  close(): Promise<void> {
    // Repeated calls get the same promise, so the driver is closed once. `finally` closes it even
    // if stopping has failed.
    return (this.#closing ??= this.#stop().finally(() => this.#driver.close()))
  }

  async #start(isFresh: boolean): Promise<void> {
    // Everything below works with secrets and settings, so they are read first.
    await this.#load()
    // Whoever starts anew has no snapshots yet, so the database was lost.
    if (isFresh && (await this.snapshots.list()).length > 0) await this.store.loss.set(true)
    await this.snapshots.opened(isFresh)
    // Attached after the first load. The returned function is kept so that `#stop` can detach the
    // listener.
    this.#stopListening = this.store.onChange((event) => {
      this.#changes.emit(event)
      if (event.types.includes('synced_settings'))
        this.settings.reload().catch((error: unknown) => logger.error('settings reload failed', { error }))
      // A failure is only logged: the hosts have moved already, and just the remembered folders
      // are lost.
      if (event.moved)
        this.settings.followMoves(event.moved).catch((error: unknown) => {
          logger.warn('the last folders of moved hosts are forgotten', { error })
        })
    })
    // Compares old and new values, so that setting an unrelated option triggers none of this. Only
    // the credential policy is awaited, which means that whoever awaits this hook also waits until
    // the stored credentials follow the new choice.
    this.settings.afterSet = async (previous, next) => {
      if (previous['sync.syncCredentials'] !== next['sync.syncCredentials'])
        await applyCredentialPolicy(this.entities.by('device'))
      // The person follows a team's policy for their own data, or no longer does.
      if (!isSame(previous['policy.personalOptIn'], next['policy.personalOptIn'])) void this.policy.refresh()
      // A team may require the app lock, and keep its vaults closed without it.
      if (previous['security.appLock'].enabled !== next['security.appLock'].enabled)
        this.sync?.account.syncNow().catch((error: unknown) => {
          logger.warn('teams did not hear of the app lock', { error })
        })
    }
    // Comes before `#link.open()`, so the state of the lock is known by the time sync begins.
    await this.lock.init()
    // A failure does not keep the profile from opening. The price is that the person has to
    // approve things again.
    await takeOverApprovals(this.entities).catch((error: unknown) =>
      logger.error('earlier approvals are asked for again', { error }),
    )
    // Last on purpose: what sync brings in then meets the change listener, the settings hook and
    // the lock already in place.
    await this.#link.open()
  }

  async #load(): Promise<void> {
    await this.credentialSecrets.load()
    await this.settings.reload()
  }

  async #stop(): Promise<void> {
    // Comes first, so that background thinning hears of the end before anything else is taken
    // down.
    this.#closed.abort()
    try {
      // Sync ends before the services it writes through. If that fails, `finally` still stops the
      // rest, and the error is passed on afterwards.
      await this.#link.close()
    } finally {
      this.lock.close()
      this.#stopListening?.()
      // After closing, nothing would clear a copied secret from the clipboard.
      await Promise.all([this.clipboard.clearDue(), this.settings.settled(), this.snapshots.close(), this.#tidying])
    }
  }

  /** Saving a record removes the retired settings. Those in view-only vaults wait for a member who can write. */
  async #dropRetiredSettings(): Promise<void> {
    const ids = await this.store.itemsWithRetiredConfig()
    // Determined once for the whole run. Records in other vaults are left as they are.
    const writable = (await this.vaults.list()).filter(isEditable)
    for (const id of ids) {
      // The rest waits for the next start.
      if (this.#closing) return
      // One transaction for each record keeps them short and lets closing step in between. The
      // record is read again inside, since it may have been deleted or moved after the ids were
      // collected.
      await this.entities.by('device').transaction(async (inner) => {
        const record = await inner.get(id)
        // `verbatim` keeps `updatedAt` as it was, so this cleanup does not pass for a new edit.
        if (record && writable.some((vault) => vault.id === record.vaultId))
          await inner.save(stripRowMeta(record), { verbatim: true })
      })
    }
  }
}
