import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { ConfigOverrides, INHERITABLE_FIELDS } from '#core-model/hosts/host-config'
import { type ImportDraft, type ImportKind, type ImportWarning, LOST_HOP } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { cutText } from '#core-model/text/cut-text'
import { stripControlChars } from '#core-model/text/unsafe-text'
import { forwardLabel, type ForwardSpec, type Target } from './addresses.ts'
import { portOf } from './text.ts'

export const MAX_IMPORT_BYTES = 10 * 2 ** 20
const MAX_IMPORT_HOSTS = 20_000
/** Saving a group checks all groups above it, so a path of thousands would take minutes. */
const MAX_GROUP_DEPTH = 32

/**
 * A file in the wrong format would cause a warning for each of a million lines, and all of them would be sent to the
 * window.
 */
const MAX_WARNINGS = 2 * MAX_IMPORT_HOSTS
/** A single Host line can apply its forwards to thousands of aliases. */
const MAX_RULES = 5 * MAX_IMPORT_HOSTS
/** Most hosts have a key of each of three types. Saving 200,000 takes half a minute, and blocks other changes. */
const MAX_HOST_KEYS = 3 * MAX_IMPORT_HOSTS
/** In one warning. */
const MAX_NAMED_HOSTS = 5
/** As many as a host can have. */
const MAX_TAGS = 64

const PROTOCOLS = ['ssh', 'telnet', 'mosh']

export type DraftHost = ImportDraft['hosts'][number]
export type Place = Pick<ImportWarning, 'file' | 'line' | 'directive'>
type NewHost = Pick<DraftHost, 'label' | 'address' | 'config'> & Partial<DraftHost>

export function checkImportSize({ content, files = {} }: ImportInput): void {
  const bytes = Object.values(files).reduce((sum, text) => sum + Buffer.byteLength(text), Buffer.byteLength(content))
  if (bytes > MAX_IMPORT_BYTES) throw errorWithText('VALIDATION_importSize', { mib: MAX_IMPORT_BYTES / 2 ** 20 })
}

/** Omits empty values, so that the host inherits them. */
export function loginConfig({ user, password, port }: Omit<Target, 'host'> & { password?: string }): ConfigOverrides {
  return { ...(port && { sshPort: port }), ...(user && { username: user }), ...(password && { password }) }
}

/** Collects the results of an import. Assigns the draft ids, and keeps the draft within its limits. */
export class DraftBuilder {
  readonly #draft: ImportDraft
  readonly #readFile: ReadFile
  readonly #groupIds = new Map<string, string>()
  readonly #groupDepths = new Map<string | null, number>()
  readonly #parentIds = new Map<string | null, string | null>()
  readonly #keyFiles = new Map<string, Omit<ImportDraft['keysToParse'][number], 'draftId'> | undefined>()
  readonly #sharedKeyIds = new Map<string, string | undefined>()
  readonly #unreadKeys = new Map<string, { hosts: string[]; warning: ImportWarning }>()
  readonly #truncated = new Set<string>()
  #lastId = 0

  constructor(source: ImportKind, input: ImportInput, readFile: ReadFile = async () => null) {
    checkImportSize(input)
    this.#draft = emptyDraft(source)
    this.#readFile = readFile
  }

  nextId(): string {
    return `d${++this.#lastId}`
  }

  warn(problem: VelmarchError, place: Place = {}): ImportWarning {
    const warning = { ...place, ...problem.toJSON() }
    if (this.#draft.warnings.length < MAX_WARNINGS) this.#draft.warnings.push(warning)
    else this.#truncate(errorWithText('IMPORT_maxWarnings', { max: MAX_WARNINGS }))
    return warning
  }

  /** Adds a warning about a skipped entry. */
  skip(problem: VelmarchError, place?: Place): void {
    this.warn(problem, place)
    this.#draft.stats.skipped++
  }

  addGroup(name: string, parentDraftId: string | null, config: ConfigOverrides = {}): string {
    const draftId = this.nextId()
    const shown = printable(name)
    this.#draft.groups.push({ draftId, parentDraftId, name: shown, config: this.#usable(config, shown) })
    this.#parentIds.set(draftId, parentDraftId)
    return draftId
  }

  /** The innermost group of a path. Missing groups are created once. */
  groupAt(path: readonly string[], parentId: string | null = null): string | null {
    return path.reduce((parent, name) => {
      const key = `${parent} ${name}`
      const known = this.#groupIds.get(key)
      if (known) return known
      const depth = (this.#groupDepths.get(parent) ?? 0) + 1
      if (depth > MAX_GROUP_DEPTH || this.#groupIds.size >= MAX_IMPORT_HOSTS) {
        this.#truncate(errorWithText('IMPORT_maxGroups', { levels: MAX_GROUP_DEPTH, max: MAX_IMPORT_HOSTS }))
        return parent
      }
      const id = this.addGroup(name, parent)
      this.#groupIds.set(key, id)
      this.#groupDepths.set(id, depth)
      return id
    }, parentId)
  }

  /** The groups around a host, by id. */
  groupsAround({ parentDraftId }: DraftHost): Set<string> {
    const ids = new Set<string>()
    for (let id = parentDraftId; id !== null; id = this.#parentIds.get(id) ?? null) ids.add(id)
    return ids
  }

  /** Returns the host in the draft. Undefined if the draft is full. */
  addHost({ draftId = this.nextId(), keyDraftId, ...fields }: NewHost): DraftHost | undefined {
    if (this.#draft.hosts.length >= MAX_IMPORT_HOSTS) {
      this.#draft.stats.skipped++
      this.#truncate(errorWithText('IMPORT_maxHosts', { max: MAX_IMPORT_HOSTS }))
      return undefined
    }
    const { parentDraftId = null, notes = '', chainDraftIds = [] } = fields
    const address = normalizeHostAddress(fields.address)
    const label = printable(fields.label)
    const tagNames = (fields.tagNames ?? []).slice(0, MAX_TAGS).map(printable)
    const config = this.#usable(fields.config, label)
    const host: DraftHost = {
      draftId,
      parentDraftId,
      label,
      address,
      notes,
      config,
      tagNames,
      chainDraftIds,
    }
    if (keyDraftId) host.keyDraftId = keyDraftId
    this.#draft.hosts.push(host)
    return host
  }

  /**
   * For a host whose way no record can hold. It connects nowhere until a person has chosen another one: without any, its
   * address would be looked for in this network.
   */
  loseWay(host: DraftHost, way: string, place?: Place): void {
    host.chainDraftIds = [LOST_HOP]
    this.warn(errorWithText('IMPORT_lostWay', { host: host.label, way: cutText(way, 200) }), place)
  }

  /** The settings for a host's protocol and port, as a list of hosts writes them. */
  connectionConfig(label: string, protocol = '', port = '', place?: Place): ConfigOverrides {
    const kind = protocol.toLowerCase()
    if (kind && !PROTOCOLS.includes(kind))
      this.warn(errorWithText('IMPORT_unknownProtocol', { protocol, host: label }), place)
    const usual = kind === 'telnet' ? 23 : 22
    const valid = portOf(port)
    if (port && !valid) this.warn(errorWithText('IMPORT_port', { port, host: label, usual }), place)
    if (kind === 'telnet') return { telnetPort: valid ?? usual }
    return { ...(valid && { sshPort: valid }), ...(kind === 'mosh' && { moshEnabled: true }) }
  }

  /** Returns the draft id of a new key. Undefined if its file cannot be read. */
  async addKey(path: string, certificateFiles: readonly string[] = []): Promise<string | undefined> {
    if (!this.#keyFiles.has(path)) this.#keyFiles.set(path, await this.#readKey(path, certificateFiles))
    const file = this.#keyFiles.get(path)
    if (!file) return undefined
    const draftId = this.nextId()
    this.#draft.keysToParse.push({ draftId, ...file })
    return draftId
  }

  async #readKey(path: string, certificateFiles: readonly string[]) {
    const content = await this.#readFile(path)
    // The private half is in an agent, which only the person's own ssh config can say.
    if (typeof content !== 'string' || isPublicKey(content)) return undefined
    const publicKey = (await this.#readFile(`${path}.pub`)) ?? publicHalfOf(content)
    const certificates = []
    for (const file of [`${path}-cert.pub`, ...certificateFiles]) {
      const certificate = await this.#readFile(file)
      if (certificate) certificates.push(certificate)
    }
    return { path, content, ...(publicKey && { publicKey }), ...(certificates.length > 0 && { certificates }) }
  }

  /** Dozens of hosts may have the same key, and a warning for each would hide all others. */
  missKey(path: string, host: string, place?: Place): void {
    const known = this.#unreadKeys.get(path)
    const hosts = known?.hosts ?? []
    if (hosts.length > MAX_NAMED_HOSTS) return
    hosts.push(hosts.length < MAX_NAMED_HOSTS ? host : '…')
    const problem = errorWithText('IMPORT_keyFileOf', { path, name: hosts.join(', ') })
    if (known) Object.assign(known.warning, problem.toJSON())
    else this.#unreadKeys.set(path, { hosts, warning: this.warn(problem, place) })
  }

  /** Like `addKey`, but hosts with the same path share a key. */
  async shareKey(path: string, certificateFiles?: readonly string[]): Promise<string | undefined> {
    if (!this.#sharedKeyIds.has(path)) this.#sharedKeyIds.set(path, await this.addKey(path, certificateFiles))
    return this.#sharedKeyIds.get(path)
  }

  addRule({ draftId }: DraftHost, forward: ForwardSpec, label = forwardLabel(forward)): void {
    if (this.#draft.rules.length < MAX_RULES) this.#draft.rules.push({ hostDraftId: draftId, label, ...forward })
    else this.#truncate(errorWithText('IMPORT_maxRules', { max: MAX_RULES }))
  }

  addKnownHost(entry: ImportDraft['knownHosts'][number]): void {
    if (this.#draft.knownHosts.length < MAX_HOST_KEYS) this.#draft.knownHosts.push(entry)
    else {
      this.#draft.stats.skipped++
      this.#truncate(errorWithText('IMPORT_maxKeys', { max: MAX_HOST_KEYS }))
    }
  }

  finish(): ImportDraft {
    const { hosts, groups, rules, stats } = this.#draft
    return { ...this.#draft, stats: { ...stats, hosts: hosts.length, groups: groups.length, rules: rules.length } }
  }

  #truncate(problem: VelmarchError): void {
    if (!this.#truncated.has(problem.message)) this.#draft.warnings.push(problem.toJSON())
    this.#truncated.add(problem.message)
  }

  /** Removes invalid values, because a single one would make the whole draft invalid. */
  #usable(config: ConfigOverrides, owner: string): ConfigOverrides {
    const usable = { ...config }
    if (usable.username) usable.username = printable(usable.username)
    const { error } = ConfigOverrides.safeParse(usable)
    if (!error) return usable
    for (const field of INHERITABLE_FIELDS.filter((name) => error.issues.some(({ path }) => path[0] === name))) {
      delete usable[field]
      this.warn(errorWithText('IMPORT_field', { field, name: owner }))
    }
    return usable
  }
}

export const isPublicKey = (text: string): boolean => /^\s*(?:ssh|ecdsa|sk)-\S+\s+AAAA/.test(text)

/** A PuTTY key file shows its public half even if a passphrase protects the private one. */
function publicHalfOf(keyFile: string): string | undefined {
  const file = /^PuTTY-User-Key-File-\d: (\S+)$.*^Public-Lines: \d+\s+((?:[\w+/=]+\r?\n)+)/ms.exec(keyFile)
  return file ? `${file[1]} ${file[2]!.replace(/\s/g, '')}` : undefined
}

export function emptyDraft(source: ImportKind): ImportDraft {
  return {
    source,
    groups: [],
    hosts: [],
    identities: [],
    keysToParse: [],
    rules: [],
    knownHosts: [],
    warnings: [],
    stats: { hosts: 0, groups: 0, rules: 0, skipped: 0 },
  }
}

/** Names must not look like others, or control a terminal that shows them. */
const printable = (text: string): string => stripControlChars(text, { keepTabs: true, keepNewlines: true })

/** The position of a warning about the import file. Pasted text has no file. */
export function fileOf({ path }: Pick<ImportInput, 'path'>): Place {
  return path === undefined ? {} : { file: path }
}
