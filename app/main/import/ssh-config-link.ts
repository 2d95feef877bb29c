import { isDeepStrictEqual } from 'node:util'
import type { IpcErrorData } from '#contract/ipc/envelope'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import type { EntityType } from '#core-model/base'
import type { AnyError } from '#core-model/error-text'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { Change } from '#import/ssh-config/edit'
import { findChanges } from '#import/ssh-config/link/changes'
import { isWritableEntry, type LinkedFolder, type LinkEntry } from '#import/ssh-config/link/entries'
import { findGroup, reconcile, removeFolder } from '#import/ssh-config/link/folder'
import { type LinkedConfig, readLinkedConfig } from '#import/ssh-config/link/read'
import type { EntityService } from '#services/context'
import type { LinkedConnect } from '#sessions/connect/ports'
import type { ProfileContext } from '../context/context.ts'
import { watchAnyChange } from '../disk/watch.ts'
import { toIpcError } from '../ipc/errors.ts'
import { UserConfigFile } from './config-file.ts'
import { linkedConnectOf } from './linked-connect.ts'

const WRITE_DEBOUNCE_MS = 250
const READ_DEBOUNCE_MS = 150
const LINKED_TYPES = new Set<EntityType>(['host', 'group', 'port_forward_rule'])

const logger = createLogger('ssh-config-link')

/** The folder and the file after the last successful synchronization. */
interface Linked {
  config: LinkedConfig
  folder: LinkedFolder
  /** Why an edit was undone instead of written. Shown until either side changes again. */
  refusal?: AnyError | undefined
}

/** While its setting is on, keeps a local-only folder of hosts and the person's ~/.ssh/config in sync, both ways. */
export class SshConfigLink {
  readonly #context: ProfileContext
  readonly #file: UserConfigFile
  readonly #jobs = new TaskQueue()
  /** The unsubscribe functions, by path. */
  readonly #watchers = new Map<string, () => void>()
  #isEnabled = false
  #linked: Linked | undefined
  #failure: IpcErrorData | undefined
  #writeTimer: NodeJS.Timeout | undefined
  #readTimer: NodeJS.Timeout | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    this.#file = new UserConfigFile(context.options.home)
    // Jobs do nothing while locked, so the unlock catches up.
    for (const event of ['opened', 'unlocked'] as const) context.on(event, () => this.#run(() => this.#refresh()))
    context.on('settingsChanged', (settings, previous) => {
      if (settings['ssh.configLink'] !== previous['ssh.configLink']) void this.#run(() => this.#refresh())
    })
    context.on('entitiesChanged', ({ types }) => {
      if (!this.#isEnabled || context.isClosed || !types.some((type) => LINKED_TYPES.has(type))) return
      clearTimeout(this.#writeTimer)
      this.#writeTimer = setTimeout(() => void this.#run(() => this.#synchronize()), WRITE_DEBOUNCE_MS)
    })
    context.onClose('services', () => this.#dispose())
  }

  /** Settles after pending edits are written and a changed file is read. An editor asks for this before it saves. */
  async state(): Promise<SshConfigLinkState> {
    await this.#run(async () => {
      if (!this.#isEnabled) return
      const known = this.#linked?.config.files.get(this.#file.path) ?? null
      await (this.#failure || known !== (await this.#file.read()) ? this.#reread() : this.#synchronize())
    })
    return this.#snapshotState()
  }

  /** Null for a host that is not linked. */
  async linkedConnect(hostId: string): Promise<LinkedConnect | null> {
    // A connection right after the start must wait for the first reading.
    if (!this.#linked) await this.#jobs.settled()
    const entry = this.#linked?.folder.entries.get(hostId)
    const host = entry?.host ?? entry?.derivedFrom
    // Only the file knows a host's ProxyCommand. Without it, the address may be another machine's.
    if (!this.#linked && this.#failure && (await this.#isInFolder(hostId))) throw VelmarchError.from(this.#failure)
    return host ? linkedConnectOf(host, this.#context.options.home) : null
  }

  async #isInFolder(hostId: string): Promise<boolean> {
    const { entities } = this.#context.app
    const [group, record] = await Promise.all([findGroup(entities), entities.get(hostId)])
    return record?.type === 'host' && record.parentGroupId === group?.id
  }

  /** A restore changes the folder, but that is no edit: written to the file, it would undo all newer changes there. */
  whileRestoring<Result>(restore: () => Promise<Result>): Promise<Result> {
    return this.#jobs.run(async () => {
      await this.#attempt(() => this.#synchronize())
      return restore().finally(() => {
        this.#linked = undefined
        return this.#attempt(() => this.#reread())
      })
    })
  }

  /** Everything that reads or writes the file or changes the folder runs as a job, one at a time. */
  #run(job: () => Promise<void>): Promise<void> {
    return this.#jobs.run(() => this.#attempt(job))
  }

  async #attempt(job: () => Promise<void>): Promise<void> {
    if (this.#context.isLocked()) return
    await job().catch((error: unknown) => {
      this.#failure = toIpcError(error)
      logger.warn('the ~/.ssh/config link failed', { error: this.#failure })
      this.#emit()
    })
  }

  async #refresh(): Promise<void> {
    const { settings, entities } = this.#context.app
    const wasEnabled = this.#isEnabled
    this.#isEnabled = settings.get()['ssh.configLink']
    if (this.#isEnabled) return this.#reread()
    if (!wasEnabled) return
    this.#watch([])
    const folder = this.#linked?.folder
    this.#linked = this.#failure = undefined
    await removeFolder(entities, folder)
    this.#emit()
  }

  /** The file is parsed before the transaction, in which nobody else could save anything. */
  async #reread(): Promise<void> {
    if (!this.#isEnabled) return
    // First, because a file that cannot be read may be repaired.
    if (!this.#linked) this.#watch([this.#file.path])
    await this.#synchronize(await readLinkedConfig(this.#file.path, this.#file))
  }

  /**
   * Writes the folder's edits to the file, then the file's changes to the folder. One transaction, so that no other
   * edit can come in between and be overwritten, and a failure leaves the folder as `#linked` describes it.
   */
  async #synchronize(config?: LinkedConfig): Promise<void> {
    if (!this.#isEnabled) return
    const { entities, settings } = this.#context.app
    const before = this.#linked
    const outcome = await entities.transaction(async (inner) => {
      if (before && !(await inner.get(before.folder.groupId))) return 'folder deleted'
      const changes = before ? await findChanges(inner, before.folder) : []
      return config || changes.length > 0 ? this.#exchange(inner, changes, config) : 'unchanged'
    })
    if (outcome === 'folder deleted') await settings.set({ 'ssh.configLink': false })
    if (typeof outcome === 'string') return

    const { hosts, files, includeRoots } = outcome.config
    if (!before) logger.info('~/.ssh/config linked', { hosts: hosts.length, files: files.size })
    this.#linked = outcome
    this.#failure = undefined
    this.#watch([this.#file.path, ...files.keys(), ...includeRoots])
    this.#emit()
  }

  async #exchange(
    entities: EntityService,
    changes: Change[],
    parsed: LinkedConfig | undefined,
  ): Promise<Linked | 'unchanged'> {
    const before = this.#linked
    const refusal = changes.length > 0 ? await this.#file.edit(changes, this.#context) : undefined
    if (refusal) logger.warn('the ~/.ssh/config link failed', { error: refusal })
    const config = parsed && changes.length === 0 ? parsed : await readLinkedConfig(this.#file.path, this.#file)
    const isAsBefore = changes.length === 0 && isDeepStrictEqual(config.files, before?.config.files)
    // This happens after each of our own writes, which the watcher reports too.
    if (isAsBefore && !this.#failure) return 'unchanged'
    const folder = await reconcile(entities, config, before?.folder)
    return { config, folder, refusal: isAsBefore ? before?.refusal : refusal }
  }

  #watch(paths: string[]): void {
    const wanted = new Set(this.#context.isClosed ? [] : paths.map((path) => this.#file.expand(path)))
    for (const [path, stop] of this.#watchers) if (!wanted.has(path) && this.#watchers.delete(path)) stop()
    for (const path of wanted.difference(this.#watchers)) {
      this.#watchers.set(path, watchAnyChange(path, this.#fileChanged))
      // It may have changed between the reading and the start of the watch.
      this.#fileChanged()
    }
  }

  readonly #fileChanged = (): void => {
    clearTimeout(this.#readTimer)
    this.#readTimer = setTimeout(() => void this.#run(() => this.#reread()), READ_DEBOUNCE_MS)
  }

  #emit(): void {
    this.#context.options.events.emit('sshConfig.changed', this.#snapshotState())
  }

  #snapshotState(): SshConfigLinkState {
    const { path } = this.#file
    const { config, folder, refusal } = this.#linked ?? {}
    const error = this.#failure ?? refusal
    return {
      enabled: this.#isEnabled,
      path,
      groupId: folder?.groupId ?? null,
      error: error ? this.#context.options.language.errorText(error) : null,
      missingIncludes: config?.missingIncludes ?? [],
      hosts: Array.from(folder?.entries.values() ?? [], (entry) => viewOf(entry, path)),
    }
  }

  /** At the next start the file has precedence, so the latest edits are written first. */
  async #dispose(): Promise<void> {
    clearTimeout(this.#writeTimer)
    clearTimeout(this.#readTimer)
    this.#watch([])
    await this.#run(() => this.#synchronize())
  }
}

function viewOf(entry: LinkEntry, mainPath: string): SshConfigLinkState['hosts'][number] {
  const { hostId, host, snapshot } = entry
  const { file = mainPath, line = 0, version = '', identityFiles = [], notes = [], proxyCommand } = host ?? {}
  const readOnly = !isWritableEntry(entry)
  return {
    hostId,
    alias: snapshot.label,
    derived: !host,
    readOnly,
    file,
    line,
    version,
    identityFiles,
    identitiesOnly: host?.identitiesOnly ?? false,
    notes,
    ...(proxyCommand && { proxyCommand }),
  }
}
