/*
 * Turns the text of a registry export into an import draft with hosts, proxies, keys and forwards.
 * The text is first cut into sessions, with line continuations joined and values sorted into texts
 * and numbers. One pass then adds a host for each usable session and only notes which jump host it
 * names. A second pass links the jumps, because a session may name one that comes later in the
 * export. The draft builder is shared by both passes and collects the warnings along the way.
 */
import { errorWithText } from '#core-model/error-text'
import { Charset } from '#core-model/base'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { ProxySpec } from '#core-model/hosts/proxy'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { forwardOf, type Target } from '../addresses.ts'
import { DraftBuilder, type DraftHost, fileOf, loginConfig, type Place } from '../draft.ts'
import { linesOf, partsOf, splitOnce } from '../text.ts'
import { FORWARD_LETTERS, HostsByTarget } from './targets.ts'

/** Relative to HKEY_CURRENT_USER in the registry. */
export const PUTTY_SESSIONS_KEY = 'Software\\SimonTatham\\PuTTY\\Sessions'
/**
 * In lower case because sections are compared without regard to case. The backslash at the end
 * keeps the parent key itself from passing as a session.
 */
const SESSION_SECTION = `[HKEY_CURRENT_USER\\${PUTTY_SESSIONS_KEY}\\`.toLowerCase()

/**
 * By the number in `ProxyMethod`. A number that is absent here gives no proxy, so the caller has
 * to treat it as a jump host, as a direct connection or as a lost way.
 */
const PROXY_TYPES = new Map<number, ProxySpec['type']>([
  [1, 'socks4'],
  [2, 'socks5'],
  [3, 'http'],
])
/** Settings that no record can hold, and without which a session does something else. */
const UNUSED = ['RemoteCommand', 'Environment', 'X11Forward']
const PROXY_NONE = 0
/**
 * Kept out of `PROXY_TYPES` since this method leads to a jump host, which becomes a draft host of
 * its own instead of a proxy setting.
 */
const PROXY_SSH = 6

interface Session {
  name: string
  /** Without empty values. */
  texts: Map<string, string>
  /**
   * Zeros are kept, so a lookup can tell 0 from an absent value only with `??`; plain truth tests
   * treat both as off.
   */
  numbers: Map<string, number>
}

/** Parses the text of a registry export. */
export async function parsePuttyReg(input: ImportInput, readFile: ReadFile): Promise<ImportDraft> {
  const draft = new DraftBuilder('putty_reg', input, readFile)
  // By the exact session name. If a name occurs twice, the later host is the one that jumps find.
  const byName = new Map<string, DraftHost>()
  const hops = new HostsByTarget(draft)
  const jumps = new Map<DraftHost, Target>()
  const unused = new Set<string>()
  for (const session of await readSessions(input.content)) {
    await yieldIfOverdue()
    // The name is already decoded here, so the `%20` of the registry key has become a space.
    if (session.name.toLowerCase() === 'default settings') continue
    const host = await addSession(draft, session, fileOf(input))
    if (!host) continue
    byName.set(session.name, host)
    // A text counts as soon as it is present, since empty ones are dropped, but a number only if
    // it isn't 0: `X11Forward` set to 0 causes no warning.
    for (const name of UNUSED) if (session.texts.has(name) || session.numbers.get(name)) unused.add(name)
    const jump = jumpOf(session)
    // The four cases exclude each other: a jump is resolved later, an unusable method is reported
    // as a lost way, and a direct ssh host is registered so that others can find it by address and
    // login. A host behind a proxy, or a telnet host, is not registered.
    const method = session.numbers.get('ProxyMethod') ?? PROXY_NONE
    if (jump) jumps.set(host, jump)
    else if (method !== PROXY_NONE && !host.config.proxy)
      draft.loseWay(host, session.texts.get('ProxyTelnetCommand') ?? `ProxyMethod ${method}`, fileOf(input))
    else if (method === PROXY_NONE && !host.config.telnetPort)
      hops.set({ host: host.address, port: host.config.sshPort, user: host.config.username ?? undefined }, host)
    addForwards(draft, host, session, fileOf(input))
  }
  if (unused.size > 0) draft.warn(errorWithText('IMPORT_settings', { names: [...unused].join(', ') }), fileOf(input))

  // Must follow the loop above, because `byName` and `hops` are complete only then. A session name
  // wins over an address; if neither matches, `findOrAdd` creates the jump host. It returns
  // nothing when the draft is full, and a session that names itself finds its own host, so both
  // end as a lost way.
  await mapInSlices(jumps, ([host, jump]) => {
    const hop = byName.get(jump.host) ?? hops.findOrAdd(jump, { from: host })
    if (hop && hop !== host) host.chainDraftIds = [hop.draftId]
    else draft.loseWay(host, jump.host, fileOf(input))
  })
  return draft.finish()
}

/**
 * Returns nothing for a serial line or if the draft takes no further host. An unknown protocol
 * only causes a warning, and the session is then treated as ssh.
 */
async function addSession(draft: DraftBuilder, session: Session, file: Place): Promise<DraftHost | void> {
  const { name, texts, numbers } = session
  const protocol = texts.get('Protocol') ?? 'ssh'
  if (protocol === 'serial') return draft.skip(errorWithText('IMPORT_serial', { name }), file)
  if (protocol !== 'ssh' && protocol !== 'telnet')
    draft.warn(errorWithText('IMPORT_protocol', { name, protocol }), file)
  const [userName, hostName = ''] = [texts.get('UserName'), texts.get('HostName')]
  // A login inside `HostName` wins over `UserName`: "ann@db1" gives the user "ann" and the address
  // "db1".
  const [user, address] = splitOnce(hostName, '@') ?? [userName, hostName]
  const port = numbers.get('PortNumber')
  const proxy = proxyOf(session)
  // Spreading undefined or 0 adds no property, so an ssh session without a port gets no `sshPort`,
  // while a telnet one gets 23.
  const config = {
    ...loginConfig({ user }),
    ...(protocol === 'telnet' ? { telnetPort: port ?? 23 } : port && { sshPort: port }),
    ...(proxy && { proxy }),
    ...(numbers.get('AgentFwd') && { agentForwarding: 'auth-key' as const }),
    ...charsetOf(texts.get('LineCodePage')),
  }

  const draftId = draft.nextId()
  const keyPath = texts.get('PublicKeyFile')
  const keyDraftId = keyPath && (await draft.addKey(keyPath))
  if (keyPath && !keyDraftId) draft.missKey(keyPath, name, { ...file, directive: 'PublicKeyFile' })
  // `||` rather than `??`, because an absent host name is an empty string here. The session name
  // then serves as the address.
  return draft.addHost({ draftId, label: name, address: address || name, config, keyDraftId })
}

/**
 * Needs a known type, a host and a port other than 0. Otherwise the result is undefined, and the
 * caller reports the way as lost instead of importing half a proxy.
 */
function proxyOf({ texts, numbers }: Session): ProxySpec | undefined {
  const type = PROXY_TYPES.get(numbers.get('ProxyMethod') ?? PROXY_NONE)
  const [host, username, password] = ['ProxyHost', 'ProxyUsername', 'ProxyPassword'].map((name) => texts.get(name))
  const port = numbers.get('ProxyPort')
  if (!type || !host || !port) return undefined
  return { type, host, port, ...(username && { username }), ...(password && { password }) }
}

/** From a name such as "ISO-8859-15:1999 (Latin-9, "euro")" or "Win1252 (Western)". */
function charsetOf(codePage = ''): Pick<ConfigOverrides, 'charset'> {
  // "Win1252 (Western)" becomes "windows-1252 (Western)", then "windows-1252"; the ISO example is
  // cut at its colon to "ISO-8859-15".
  const name = codePage.replace(/^Win(?=\d)/i, 'windows-').replace(/[: ].*/s, '')
  const charset = Charset.options.find((known) => known.toLowerCase() === name.toLowerCase())
  return charset && charset !== 'UTF-8' ? { charset } : {}
}

/**
 * The port may be undefined, which `HostsByTarget` compares as 22.
 */
function jumpOf({ texts, numbers }: Session): Target | undefined {
  const host = texts.get('ProxyHost')
  if (numbers.get('ProxyMethod') !== PROXY_SSH || !host) return undefined
  return { host, port: numbers.get('ProxyPort'), user: texts.get('ProxyUsername') }
}

/** For example "L8080=intranet:80,D1080". */
function addForwards(draft: DraftBuilder, host: DraftHost, { texts }: Session, file: Place): void {
  for (const entry of partsOf(texts.get('PortForwardings') ?? '', ',')) {
    const kind = FORWARD_LETTERS.get(entry.charAt(0).toUpperCase())
    // "L8080=intranet:80" gives the bind side "8080" and the destination "intranet:80". "D1080"
    // has no "=", so its destination stays undefined.
    const [bindSide, destination] = splitOnce(entry.slice(1), '=') ?? [entry.slice(1)]
    const forward = kind && forwardOf(kind, bindSide, destination)
    if (forward) draft.addRule(host, forward)
    else
      draft.warn(errorWithText('IMPORT_unsupported', { name: 'PortForwardings', value: entry }), {
        ...file,
        directive: 'PortForwardings',
      })
  }
}

async function readSessions(content: string): Promise<Session[]> {
  const sessions: Session[] = []
  let session: Session | undefined
  for await (const text of joinedLines(content)) {
    if (text.startsWith('[')) {
      const name = sessionNameOf(text)
      // Undefined after a section that isn't a session, so that the values below it are dropped
      // and not added to the session before.
      session = name ? { name, texts: new Map(), numbers: new Map() } : undefined
      if (session) sessions.push(session)
      continue
    }
    // Values of other types don't match and leave everything undefined, as do blank lines and the
    // header.
    const [, name = '', quoted, hex] = /^"([^"]+)"=\s*(?:"(.*)"|dword:([\da-f]+))$/is.exec(text) ?? []
    if (quoted) session?.texts.set(name, quoted.replace(/\\(.)/gs, '$1'))
    // Tests the digits, not the number, so "00000000" is stored as 0.
    if (hex) session?.numbers.set(name, parseInt(hex, 16))
  }
  return sessions
}

/**
 * Decodes each `%` with two hex digits into one character: "My%20Server" becomes "My Server".
 */
function sessionNameOf(section: string): string | undefined {
  if (!section.toLowerCase().startsWith(SESSION_SECTION) || !section.endsWith(']')) return undefined
  const escaped = section.slice(SESSION_SECTION.length, -1)
  return escaped.replace(/%([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(parseInt(hex, 16)))
}

/** Joins lines that end in a backslash with the next one. */
async function* joinedLines(content: string): AsyncGenerator<string> {
  let begun = ''
  for await (const [text] of linesOf(content)) {
    if (text.endsWith('\\')) begun += text.trimStart().slice(0, -1)
    else {
      yield (begun + text.trimStart()).trim()
      begun = ''
    }
  }
  // Ends with what a last line with a backslash left over. Otherwise this is an empty string,
  // which the reader ignores.
  yield begun.trim()
}
