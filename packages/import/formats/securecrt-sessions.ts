// The two formats of SecureCRT sessions: a separate .ini file, or a key in an XML export.
import { yieldIfOverdue } from '#store/time-slice'
import { linesOf, portOf } from '../text.ts'
import { textOf, type XmlNode } from '../xml.ts'

/**
 * What both readers produce, so that the importer needn't know which format a session came from.
 */
export interface Session {
  label: string
  /** Levels are separated by "/". */
  folder: string
  /** The path of the .ini file. */
  path?: string
  /** By name in lower case, without empty values. */
  texts: Map<string, string>
  port?: number
  /** Whether the export ends inside the session. */
  isCutOff?: boolean
}

/**
 * For "Sessions/Prod/web.INI" the folder is "Prod" and the label "web". Only a leading "Sessions"
 * is dropped, and a file called just ".ini" keeps that as its label.
 */
export async function readIniSession(content: string, path: string | undefined): Promise<Session> {
  const parts = (path ?? 'session').split(/[/\\]/).filter(Boolean)
  const fileName = parts.pop() ?? 'session'
  if (parts[0]?.toLowerCase() === 'sessions') parts.shift()
  const label = fileName.replace(/\.ini$/i, '') || fileName

  const texts = new Map<string, string>()
  let port: number | undefined
  // One iterator for the loop and for `takeLines`: the lines taken for a block are consumed, so
  // the loop goes on behind them and never reads them as settings.
  const lines = linesOf(content)
  for await (const [text] of lines) {
    const [, type, written = '', value = ''] = /^([SDZ]):"([^"]+)"=\s*(.*)/s.exec(text.trim()) ?? []
    const name = written.toLowerCase()
    if (type === 'S' && value) texts.set(name, value)
    if (type === 'Z') {
      const block = await takeLines(lines, parseInt(value, 16))
      if (name === 'description' && block.trim()) texts.set(name, block)
    }
    // A session has a port for each protocol, and further ones such as that of its firewall.
    const isOfProtocol = () => name.includes(`[${texts.get('protocol name')?.toLowerCase()}]`)
    // The first port is a fallback until one of the session's protocol replaces it. This works
    // only for ports that follow the "Protocol Name" line.
    if (type === 'D' && name.endsWith('port') && (port === undefined || isOfProtocol())) port = parseInt(value, 16)
  }
  return { label, folder: parts.join('/'), path, texts, port: portOf(port) }
}

/** Searches the children of each element before any deeper level. */
export function findSessionsKey(node: XmlNode): XmlNode | undefined {
  // `??=` doesn't evaluate its right side once a key is found, so no further branch is searched.
  let found = childNamed(node, 'key', 'sessions')
  for (const child of node.children) found ??= findSessionsKey(child)
  return found
}

/**
 * A key with a "hostname" is a session, and any other is a folder to descend into. The calls share
 * one `sessions` array, so the order of the export is kept.
 */
export async function readXmlSessions(folderKey: XmlNode, folder = '', sessions: Session[] = []): Promise<Session[]> {
  for (const key of childrenTagged(folderKey, 'key')) {
    await yieldIfOverdue()
    const name = key.attributes.get('name') ?? ''
    if (childNamed(key, 'string', 'hostname')) sessions.push({ label: name, folder, ...valuesOf(key) })
    else await readXmlSessions(key, folder ? `${folder}/${name}` : name, sessions)
  }
  return sessions
}

function valuesOf(key: XmlNode): Omit<Session, 'label' | 'folder'> {
  const texts = new Map<string, string>()
  // Reversed so that the first of several equal names is set last and wins, in line with
  // `childNamed`.
  for (const node of childrenTagged(key, 'string').reverse()) {
    const text = textOf(node)
    if (text) texts.set(nameOf(node), text)
  }
  const lines = childrenTagged(childNamed(key, 'array', 'description'), 'string').map(({ text }) => text.trim())
  if (lines.some(Boolean)) texts.set('description', lines.join('\n'))
  const portNamed = (name: string) => portOf(childNamed(key, 'dword', name)?.text)
  // Without a protocol name, the first lookup finds nothing and the plain "port" is used.
  const port = portNamed(`[${texts.get('protocol name')?.toLowerCase()}] port`) ?? portNamed('port')
  return { texts, port, isCutOff: !key.isClosed }
}

/**
 * Removes the one space that each line of a block starts with. Takes fewer lines if the content
 * ends early, and none if the count is not a number.
 */
async function takeLines(lines: ReturnType<typeof linesOf>, count: number): Promise<string> {
  const taken = []
  while (taken.length < count) {
    const { done, value } = await lines.next()
    if (done) break
    taken.push(value[0].replace(/^ /, ''))
  }
  return taken.join('\n')
}

function childrenTagged(node: XmlNode | undefined, tag: string): XmlNode[] {
  return node?.children.filter((child) => child.tag.toLowerCase() === tag) ?? []
}

/**
 * `name` must be in lower case, since only the attribute is converted.
 */
function childNamed(node: XmlNode, tag: string, name: string): XmlNode | undefined {
  return childrenTagged(node, tag).find((child) => nameOf(child) === name)
}

function nameOf({ attributes }: XmlNode): string {
  return attributes.get('name')?.toLowerCase() ?? ''
}
