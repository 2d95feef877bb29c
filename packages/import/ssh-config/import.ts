/*
 * Turns an ssh client configuration into an import draft with one group, a host for each plain
 * alias and further hosts for the jump hosts they need. The blocks are read first, then each alias
 * is resolved to its merged settings, and a final loop adds key, chain, host and forwards to the
 * draft. HostBuilds is the shared state: following a chain can append hosts to the very list that
 * the loop is walking. All aliases must therefore be registered before the first chain is
 * followed, or a jump host named by a later alias would be created a second time.
 */
import { isDeepStrictEqual } from 'node:util'
import { errorWithText } from '#core-model/error-text'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { type ForwardSpec, hopLabel, parseUserHostPort, type Target } from '../addresses.ts'
import { DraftBuilder, loginConfig, type Place } from '../draft.ts'
import { partsOf } from '../text.ts'
import { isGlobal } from './blocks.ts'
import { exportedLabels } from './export.ts'
import { GROUP_KEYS, type GroupSettings, type ImportedConfig, readImportBlocks } from './import-blocks.ts'
import { expandHostName, expandPath, expandProxyJump, isPlainName, MISSING_HOP, unlessNone } from './lines.ts'
import { wayOf } from './proxy-command.ts'

/**
 * A longer chain is cut to its first 8 hops, counted from the one connected to first, and
 * reported. Hops beyond that still become hosts of their own.
 */
export const MAX_CHAIN_HOPS = 8
/**
 * Far more than are kept. Without this limit, a file in which each host uses the next one as its jump host takes
 * quadratic time.
 */
const MAX_FOLLOWED_HOPS = 64

/** The settings of all blocks that match a name. */
interface Resolved {
  address: string
  proxyJump?: string
  /** What nobody but ssh can follow. */
  lostWay?: string | undefined
  /**
   * Takes precedence over the inherited settings wherever both are merged, as in targetOf.
   */
  own: ConfigOverrides
  /** Settings from the blocks for all hosts, which the import's group has. */
  inherited: ConfigOverrides
  /**
   * Files from blocks for all hosts appear here only if no more specific block names one.
   */
  identityFiles: string[]
  certificateFiles: string[]
  forwards: ForwardSpec[]
}

interface HostBuild extends Resolved {
  /**
   * Reserved before the host is added to the draft, so that a chain can refer to a host that the
   * loop reaches later.
   */
  draftId: string
  alias: string
  place: Place
}

/**
 * Creates a host for each alias that is not a pattern, and for each further jump host, in a group with the settings for
 * all hosts.
 */
export async function parseSshConfig(input: ImportInput, readFile: ReadFile): Promise<ImportDraft> {
  const draft = new DraftBuilder('ssh_config', input, readFile)
  const config = await readImportBlocks(draft, input, readFile)
  // The group comes first because each host needs its id as parent.
  const parentDraftId = draft.addGroup('Imported', null, globalSettings(config))
  const builds = new HostBuilds(draft, config)
  // Only the main input is searched for labels, not the included files; a host without one is
  // labelled with its alias.
  const labels = exportedLabels(input.content)
  await mapInSlices(config.aliases, ([alias, place]) => builds.addAlias(alias, place))

  // The loop also visits the entries that it adds: jump hosts.
  for (const build of builds.all) {
    await yieldIfOverdue()
    const { draftId, alias, address, own, place } = build
    const keyDraftId = await addKey(draft, build, readFile)
    // Resolving the chain may append jump hosts to builds.all. The array iterator picks them up,
    // so they get their keys and chains in later rounds.
    const chain = builds.chainOf(build)
    if (chain.length > MAX_CHAIN_HOPS)
      draft.warn(errorWithText('IMPORT_chainLength', { host: alias, max: MAX_CHAIN_HOPS }), {
        ...place,
        directive: 'ProxyJump',
      })
    const chainDraftIds = chain.slice(0, MAX_CHAIN_HOPS).map((hop) => hop.draftId)
    const host = draft.addHost({
      draftId,
      parentDraftId,
      label: labels.get(alias) ?? alias,
      address,
      config: own,
      chainDraftIds,
      keyDraftId,
    })
    // If the draft returns no host, there is nothing to attach a lost way or forwards to.
    if (!host) continue
    if (build.lostWay) draft.loseWay(host, build.lostWay, place)
    for (const forward of build.forwards) draft.addRule(host, forward)
  }
  return draft.finish()
}

class HostBuilds {
  /**
   * Only ever appended to: the loop in parseSshConfig iterates over it while it grows.
   */
  readonly all: HostBuild[] = []
  readonly #draft: DraftBuilder
  readonly #config: ImportedConfig
  /**
   * Finds a jump host by the name it is written with, before its address or login is considered.
   */
  readonly #byAlias = new Map<string, HostBuild>()
  /** Jump hosts without an alias, by user, host and port. */
  readonly #byTarget = new Map<string, HostBuild>()

  constructor(draft: DraftBuilder, config: ImportedConfig) {
    this.#draft = draft
    this.#config = config
  }

  addAlias(alias: string, place: Place): void {
    const build = this.#add(alias, place, resolveImportHost(alias, this.#config))
    this.#byAlias.set(alias, build)
    // ProxyJump cannot refer to such an alias, so our export uses the address instead.
    if (!isPlainName(alias)) this.#byTarget.set(keyOf(targetOf(build)), build)
  }

  /**
   * As in ssh, only the first jump host's own ProxyJump is followed. `path` has the hosts whose route is being
   * determined.
   */
  chainOf(build: HostBuild, path = [build]): HostBuild[] {
    // Tokens are expanded with the values of the host that has the ProxyJump, so the same line in
    // a shared block can give different hops for different hosts.
    const proxyJump = expandProxyJump(build.proxyJump ?? '', build.alias, targetOf(build))
    const parts = partsOf(proxyJump, ',').slice(0, MAX_FOLLOWED_HOPS)
    // The result runs from the first hop to the last. If a host has "ProxyJump b,c" and b has
    // "ProxyJump a", the chain is a, b, c; a ProxyJump of c is ignored. A hop already on the path
    // is left out, so a and b that name each other give the chain b for a, and the recursion ends.
    const hops = parts.flatMap((part, index) => {
      const hop = this.#hopBuild(parseUserHostPort(part), build.place)
      if (path.includes(hop)) return []
      return index === 0 && path.length < MAX_FOLLOWED_HOPS ? [...this.chainOf(hop, [...path, hop]), hop] : hop
    })
    // Builds are compared by identity, and a repeated hop keeps its first position.
    return [...new Set(hops)]
  }

  #hopBuild(target: Target, place: Place): HostBuild {
    // An alias is reused if the user and port of the target are absent or equal its own, with 22
    // assumed for an unset port. For an alias web with user deploy, both "web" and "deploy@web:22"
    // give web itself, while "root@web" needs a separate host.
    const named = this.#byAlias.get(target.host)
    if (named) {
      const { user, port = 22 } = targetOf(named)
      if ((target.user ?? user) === user && (target.port ?? port) === port) return named
    }
    let hop = this.#byTarget.get(keyOf(target))
    if (!hop) {
      const resolved = named ?? resolveImportHost(target.host, this.#config)
      // The login written in the ProxyJump overrides what the blocks say. Forwards are emptied
      // below, so that this host doesn't repeat those of the alias it is derived from.
      const own = { ...resolved.own, ...loginConfig(target) }
      hop = this.#add(hopLabel(target), named?.place ?? place, { ...resolved, own, forwards: [] })
      // Stored under the target as written, so that further hosts with the same jump share one
      // entry.
      this.#byTarget.set(keyOf(target), hop)
    }
    return hop
  }

  #add(alias: string, place: Place, resolved: Resolved): HostBuild {
    const build = { ...resolved, draftId: this.#draft.nextId(), alias, place }
    this.all.push(build)
    return build
  }
}

function resolveImportHost(name: string, { blocks }: ImportedConfig): Resolved {
  // Here applies has three outcomes: true, false, and undecided for a Match condition that can't
  // be evaluated. Only the true ones supply settings.
  const candidates = blocks.blocksFor(name)
  const matching = candidates.filter(({ applies }) => applies)
  const identityFilesOf = (isShared: boolean) =>
    matching.flatMap(({ header, content }) => (isGlobal(header) === isShared ? content.identityFiles : []))
  const identityFiles = identityFilesOf(false)
  const { own, inherited } = settingsOf(matching)
  const route = routeOf(matching)
  // The route is worked out again as if the undecided blocks applied. If it differs, the host's
  // way counts as lost: when only such a block has "ProxyJump bastion", the text is "Match …
  // ProxyJump bastion". If an earlier certain block already sets the same keyword, that value wins
  // both times and nothing is lost.
  const possible = routeOf(candidates.filter(({ applies }) => applies !== false))
  // A ProxyCommand is used if wayOf can express it as a jump or proxy; otherwise the raw command
  // ends up in lostWay.
  const way = route.command === undefined ? { proxyJump: route.jump } : wayOf(route.command)
  const isKnown = way && !way.proxyJump?.includes(MISSING_HOP)
  return {
    own: { ...own, ...(way?.proxy && { proxy: way.proxy }) },
    inherited,
    address: expandHostName(route.hostName ?? '%h', name),
    ...(isKnown ? { proxyJump: way.proxyJump } : { lostWay: route.command ?? route.jump }),
    ...(!isDeepStrictEqual(route, possible) && { lostWay: `Match … ${changeOf(route, possible)}` }),
    identityFiles: identityFiles.length > 0 ? identityFiles : identityFilesOf(true),
    certificateFiles: matching.flatMap(({ content }) => content.certificateFiles),
    forwards: matching.flatMap(({ isOwn, content }) => (isOwn ? content.forwards : [])),
  }
}

function routeOf(blocks: ReturnType<ImportedConfig['blocks']['blocksFor']>) {
  const contents = blocks.map(({ content }) => content)
  // Blocks without a way vanish here, whereas an explicit "none" stays as an entry. For the ways
  // "ProxyJump none", "ProxyJump a" and a ProxyCommand, the result is the command, because after
  // "none" only commands are searched.
  const ways = contents.flatMap(({ way }) => way ?? [])
  // "ProxyJump none" leaves a later ProxyCommand in force.
  const isOff = ways[0] && 'jump' in ways[0] && !ways[0].jump
  const way = isOff ? ways.find((later) => 'command' in later) : ways[0]
  return {
    hostName: contents.find(({ hostName }) => hostName)?.hostName,
    port: contents.find(({ settings }) => settings.sshPort)?.settings.sshPort,
    jump: way && 'jump' in way ? way.jump : undefined,
    command: way && 'command' in way ? way.command : undefined,
  }
}

/** What a Match line would change, if ssh finds that it applies. */
function changeOf(route: ReturnType<typeof routeOf>, { hostName, port, jump, command }: typeof route): string {
  // Only one difference is named, even if several exist, with the proxy keywords ahead of
  // HostName.
  if (command !== route.command && command) return `ProxyCommand ${command}`
  if (jump !== route.jump && jump) return `ProxyJump ${jump}`
  return hostName !== route.hostName ? `HostName ${hostName}` : `Port ${port}`
}

function globalSettings({ blocks }: ImportedConfig): ConfigOverrides {
  // After the filter all blocks are global, so settingsOf puts everything into inherited.
  return settingsOf(blocks.blocksFor('').filter(({ header }) => isGlobal(header))).inherited
}

function settingsOf(blocks: ReturnType<ImportedConfig['blocks']['blocksFor']>): Pick<Resolved, 'own' | 'inherited'> {
  const own: ConfigOverrides = {}
  const inherited: ConfigOverrides = {}
  const taken = new Set<string>()
  // Tests and claims a key in one step, so it must be called only when a value is present; the
  // undefined check comes first for that reason.
  const isFirst = (key: string) => !taken.has(key) && Boolean(taken.add(key))
  for (const { header, content } of blocks) {
    // Own and inherited share one set of taken keys. If "Host *" with User root stands before
    // "Host db" with User bob, root wins as in ssh: own has no username, and the host inherits
    // root from the group.
    const config = isGlobal(header) ? inherited : own
    for (const key of GROUP_KEYS)
      if (content.settings[key] !== undefined && isFirst(key)) copySetting(key, content.settings, config)
    // The prefix keeps a variable called username apart from the setting of that name. Variables
    // are claimed one by one, so several blocks can contribute to env.
    const variables = [...content.env].filter(([name]) => isFirst(`env:${name}`))
    if (variables.length > 0) config.env = Object.assign(config.env ?? {}, Object.fromEntries(variables))
  }
  return { own, inherited }
}

/**
 * The type parameter ties the value read to the key written, which TypeScript can't conclude for a
 * union of keys inside the loop.
 */
function copySetting<Key extends keyof GroupSettings>(key: Key, from: GroupSettings, to: GroupSettings): void {
  to[key] = from[key]
}

async function addKey(draft: DraftBuilder, build: HostBuild, readFile: ReadFile): Promise<string | undefined> {
  const { alias, identityFiles } = build
  // Only the first file is used, and "none" there means that the host gets no key.
  const written = unlessNone(identityFiles[0])
  if (!written) return undefined
  const path = expandPath(written, alias, targetOf(build))
  const place = { ...build.place, directive: 'IdentityFile' }
  // The set ignores repeats, so the same file named twice gives no warning.
  if (new Set(identityFiles).size > 1) draft.warn(errorWithText('IMPORT_keyFiles', { host: alias }), place)
  const certificateFiles = build.certificateFiles.map((file) => expandPath(file, alias, targetOf(build)))
  // If no key comes back, the public half is looked for. A written "id.pub" loses its suffix
  // first, so "id.pub" is read and not "id.pub.pub". Only when that is missing too does the
  // warning appear.
  const keyDraftId = await draft.shareKey(path, certificateFiles)
  // With the public half alone, an agent has the key.
  const isInAgent = !keyDraftId && (await readFile(`${path.replace(/\.pub$/, '')}.pub`)) !== null
  if (!keyDraftId && !isInAgent) draft.warn(errorWithText('IMPORT_keyFile', { path, host: alias }), place)
  return keyDraftId
}

function targetOf({ address, own, inherited }: HostBuild): Target {
  const { username, sshPort } = { ...inherited, ...own }
  // A null username becomes undefined, and an unset port stays undefined; the default of 22 is
  // applied only in #hopBuild.
  return { user: username ?? undefined, host: address, port: sshPort }
}

function keyOf({ user, host, port }: Target): string {
  // JSON keeps the three parts apart and writes a missing one as null, so a target without a port
  // and one with port 22 have different keys.
  return JSON.stringify([user, host, port])
}
