import { yieldIfOverdue } from '#store/time-slice'

export interface XmlNode {
  tag: string
  attributes: ReadonlyMap<string, string>
  children: XmlNode[]
  /** The text directly inside the element, with entities decoded. */
  text: string
  /** False for an element in which the document ends. */
  isClosed: boolean
}

/** Deeper elements get no children, so that walking the tree cannot overflow the stack. */
const MAX_DEPTH = 256

// No part of a tag may contain "<", so the search for the end of an invalid tag stops at the next one.
const ATTRIBUTE = /([A-Za-z_][\w:.-]*)\s*=\s*(?:"([^"<]*)"|'([^'<]*)')/g
const TAG = new RegExp(`<(/?)([A-Za-z_][\\w:.-]*)((?:\\s+${ATTRIBUTE.source}){0,64})\\s*/?>`, 'y')
const IGNORED = [
  ['<?', '?>'],
  ['<!--', '-->'],
  ['<!DOCTYPE', '>'],
] as const
const ENTITIES = new Map(Object.entries({ lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }))
const NO_ATTRIBUTES: XmlNode['attributes'] = new Map()

/** Parses what it recognizes and never throws, because the exports of other programs are not always valid. */
export async function parseXml(source: string): Promise<XmlNode> {
  const root: XmlNode = { tag: '#root', attributes: NO_ATTRIBUTES, children: [], text: '', isClosed: true }
  const open: XmlNode[] = []
  let position = 0
  for (let at = source.indexOf('<'); at >= 0; at = source.indexOf('<', position)) {
    await yieldIfOverdue()
    const parent = open.at(-1) ?? root
    parent.text += decodeEntities(source.slice(position, at))

    const ignoredEnd = IGNORED.find(([start]) => source.startsWith(start, at))?.[1]
    if (ignoredEnd) {
      const end = source.indexOf(ignoredEnd, at)
      if (end < 0) break
      position = end + ignoredEnd.length
      continue
    }

    TAG.lastIndex = at
    const [whole = '<', slash, tag, attributes = ''] = TAG.exec(source) ?? []
    position = at + whole.length
    if (!tag) parent.text += whole
    else if (slash) {
      const depth = open.findLastIndex((node) => node.tag === tag)
      if (depth >= 0) for (const node of open.splice(depth)) node.isClosed = true
    } else {
      const node = { tag, attributes: attributesOf(attributes), children: [], text: '', isClosed: whole.endsWith('/>') }
      parent.children.push(node)
      if (!node.isClosed && open.length < MAX_DEPTH) open.push(node)
    }
  }
  return root
}

export function directChildren(node: XmlNode | undefined, tag: string): XmlNode[] {
  return node?.children.filter((child) => child.tag === tag) ?? []
}

/** Depth-first, in document order. */
export function findFirstDeep(node: XmlNode | undefined, tag: string): XmlNode | undefined {
  for (const child of node?.children ?? []) {
    const found = child.tag === tag ? child : findFirstDeep(child, tag)
    if (found) return found
  }
  return undefined
}

/** Trimmed; undefined if the text is empty. */
export function textOf(node: XmlNode | undefined): string | undefined {
  return node?.text.trim() || undefined
}

function attributesOf(source: string): XmlNode['attributes'] {
  if (!source) return NO_ATTRIBUTES
  const found = source.matchAll(ATTRIBUTE)
  return new Map(found.map(([, name = '', double, single = '']) => [name, decodeEntities(double ?? single)]))
}

/** Entities that XML does not define are kept unchanged. */
function decodeEntities(text: string): string {
  return text.replace(/&(#?)(\w{1,8});/g, (whole, isNumeric: string, name: string) => {
    if (!isNumeric) return ENTITIES.get(name) ?? whole
    const code = /^(?:\d+|x[\da-f]+)$/i.test(name) ? Number(`0${name}`) : Infinity
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
