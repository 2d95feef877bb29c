/*
 * Turns SecureCRT sessions into an import draft. The sessions are read from whichever form the
 * input has, and each usable one becomes a host in the group of its folder. Chains of jump hosts
 * are built only after that, because a session may refer to any other by its path. Keys are read
 * last. The map from host to session connects these steps and leaves out sessions that were
 * skipped.
 */
import { errorWithText } from '#core-model/error-text'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { DraftBuilder, type DraftHost, fileOf, loginConfig } from '../draft.ts'
import { parseXml } from '../xml.ts'
import { findSessionsKey, readIniSession, readXmlSessions, type Session } from './securecrt-sessions.ts'
import { partsOf } from '../text.ts'

/** Longer than any list of jump hosts that can be saved, so that saving reports the problem. */
const MAX_FOLLOWED_HOPS = 16

/** Accepts a folder of session files, a single one, or an XML export. */
export async function parseSecureCrt(input: ImportInput, readFile?: ReadFile): Promise<ImportDraft> {
  const draft = new DraftBuilder('securecrt', input, readFile)
  const imported = new Map<DraftHost, Session>()
  await mapInSlices(await readSessions(draft, input), (session) => {
    const host = addSession(draft, session)
    if (host) imported.set(host, session)
  })
  await addChains(draft, imported)

  for (const [host, session] of imported) {
    await yieldIfOverdue()
    // Removes a suffix of two colons with letters or digits: "~/key::abc" becomes "~/key".
    const keyPath = (session.texts.get('identity filename v2') ?? '').replace(/::[a-z\d]+$/i, '').trim()
    const keyDraftId = keyPath && (await draft.shareKey(keyPath))
    if (keyDraftId) host.keyDraftId = keyDraftId
    else if (keyPath) draft.missKey(keyPath, host.label, fileOf(session))
  }
  return draft.finish()
}

/**
 * Session files take precedence over `content`, which isn't looked at once there is an .ini file,
 * even if the filter then leaves no session.
 */
async function readSessions(draft: DraftBuilder, { content, path, files = {} }: ImportInput): Promise<Session[]> {
  const sessions = []
  for (const [file, text] of Object.entries(files))
    if (/\.ini$/i.test(file)) sessions.push(await readIniSession(text, file))
  if (sessions.length > 0)
    return sessions.filter(({ label }) => label.toLowerCase() !== 'default' && label !== '__FolderData__')

  // Text that doesn't start with "<" is taken as a single session. Its folder is cleared, since
  // the path only tells where the file was.
  if (!content.trimStart().startsWith('<'))
    return content.trim() ? [{ ...(await readIniSession(content, path)), folder: '' }] : []
  const key = findSessionsKey(await parseXml(content))
  if (!key) draft.warn(errorWithText('IMPORT_noSessions'))
  else if (!key.isClosed) draft.warn(errorWithText('IMPORT_cutOff'))
  // An export that was cut off is still read. `addSession` skips just the sessions that are
  // themselves incomplete.
  return key ? readXmlSessions(key) : []
}

/**
 * A session that is cut off or has no host name is skipped with a reason. An unknown protocol only
 * causes a warning, and the host is imported as ssh.
 */
function addSession(draft: DraftBuilder, session: Session): DraftHost | void {
  const { label, folder, texts, port } = session
  const file = fileOf(session)
  if (session.isCutOff) return draft.skip(errorWithText('IMPORT_sessionCutOff', { name: label }), file)
  const address = texts.get('hostname')
  if (!address) return draft.skip(errorWithText('IMPORT_noHost', { name: label }), file)
  // Empty values aren't in `texts`, so a line with an empty password causes no warning. The value
  // itself is never used.
  if (texts.has('password') || texts.has('password v2'))
    draft.warn(errorWithText('IMPORT_savedPassword', { name: label }), file)
  const protocol = texts.get('protocol name') ?? 'ssh'
  const isTelnet = /^telnet$/i.test(protocol)
  if (!isTelnet && !/^ssh[12]?$/i.test(protocol))
    draft.warn(errorWithText('IMPORT_protocol', { name: label, protocol }), file)

  const parentDraftId = draft.groupAt(partsOf(folder, '/'))
  const user = texts.get('username')
  const config = isTelnet ? { ...loginConfig({ user }), telnetPort: port ?? 23 } : loginConfig({ user, port })
  return draft.addHost({ parentDraftId, label, address, notes: texts.get('description'), config })
}

/** A session can have another one as its "firewall", which can have one too. */
async function addChains(draft: DraftBuilder, imported: ReadonlyMap<DraftHost, Session>): Promise<void> {
  // Makes both sides comparable: a session at the top level gives "/loop", which becomes "loop",
  // and "Prod/Web" becomes "prod/web".
  const keyOf = (path: string) => path.replace(/^\/+/, '').toLowerCase()
  const byPath = new Map(imported.entries().map(([host, { folder, label }]) => [keyOf(`${folder}/${label}`), host]))
  const hops = new Map<DraftHost, DraftHost>()
  await mapInSlices(imported, ([host, session]) => {
    const firewall = session.texts.get('firewall name') ?? 'None'
    if (/^none$/i.test(firewall)) return
    // "Session:Prod\web" gives "Prod/web". A firewall of another kind doesn't match, so its host
    // is reported as having lost its way, as is one that names itself.
    const through = /^session:\s*(.+)/is.exec(firewall)?.[1]?.replaceAll('\\', '/')
    const hop = through && byPath.get(keyOf(through))
    if (hop && hop !== host) hops.set(host, hop)
    else draft.loseWay(host, firewall, fileOf(session))
  })

  // Runs once `hops` is complete, since it follows the hops of other hosts too.
  await mapInSlices(hops.keys(), (host) => {
    const chain = host.chainDraftIds
    // Each hop is put in front, so the outermost comes first: web through inner, and inner through
    // outer, gives outer, inner. The walk ends when it comes back to the host.
    for (let hop = hops.get(host); hop && hop !== host; hop = hops.get(hop)) {
      // The first test ends a loop that the host leads into but isn't part of, which the loop
      // condition would miss.
      if (chain.includes(hop.draftId) || chain.length === MAX_FOLLOWED_HOPS) break
      chain.unshift(hop.draftId)
    }
  })
}
