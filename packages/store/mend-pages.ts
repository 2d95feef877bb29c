import { closeSync, fstatSync, openSync, readSync, writeSync } from 'node:fs'

// SQLite finds the rows of a table through a tree: inner pages list other pages, and the leaves have the rows. If one
// inner page is lost, it finds none of the rows below. Files that can shrink also note the parent of every page, from
// which a lost one is made anew here. The numbers are those of https://sqlite.org/fileformat.html.

const INNER = 5
const LEAF = 13
const INDEX_PAGES = [2, 10]
const PARENT_NOTES = { root: 1, child: 5 }
const NOTE_BYTES = 5
const PAGE_SIZE_AT = 16
const MIN_PAGE_SIZE = 512
const CHANGES_AT = 24
const CHANGES_AT_SIZE_AT = 92

/** Gives a database the first page of another one that has the same tables. The file may have any length. */
export function replaceFirstPage(path: string, from: string): void {
  const page = withFile(from, 'r', (file) => readBytes(file, 0, pageSizeOf(file)))
  // Otherwise SQLite believes the length that is stored there.
  page.writeUInt32BE(page.readUInt32BE(CHANGES_AT) + 1, CHANGES_AT_SIZE_AT)
  withFile(path, 'r+', (file) => writeSync(file, page, 0, page.length, 0))
}

/** Makes the lost inner pages of all tables anew. The file must have no journal. */
export function mendInnerPages(path: string): void {
  withFile(path, 'r+', (file) => {
    const size = pageSizeOf(file)
    if (size < MIN_PAGE_SIZE) return
    const read = (page: number) => readBytes(file, (page - 1) * size, size)
    const write = (page: number, bytes: Buffer) => writeSync(file, bytes, 0, size, (page - 1) * size)
    const { children, lostRoots } = readNotes(file, size)
    for (const page of lostRoots) if (!children.has(page)) write(page, innerOrEmpty(size, []))
    for (const [page, below] of children) {
      const listed = listedIn(read(page))
      if (below.every((child) => listed.has(child))) continue
      const sorted = below.map((child) => ({ child, last: lastRow(child) })).toSorted((a, b) => a.last - b.last)
      write(page, innerOrEmpty(size, sorted))
    }

    function lastRow(page: number): number {
      const below = children.get(page)
      return below ? Math.max(...below.map(lastRow)) : Math.max(0, ...rowIdsOf(read(page)))
    }
  })
}

/** The pages of tables by their parent, and the first pages of tables that are lost. */
function readNotes(file: number, size: number): { children: Map<number, number[]>; lostRoots: number[] } {
  const children = new Map<number, number[]>()
  const lostRoots: number[] = []
  const count = Math.ceil(fstatSync(file).size / size)
  const noted = Math.floor(size / NOTE_BYTES)
  // Each page of notes is followed by the pages that it describes.
  for (let notesAt = 2; notesAt <= count; notesAt += noted + 1) {
    const notes = readBytes(file, (notesAt - 1) * size, size)
    for (let index = 0; index < noted; index++) {
      const page = notesAt + 1 + index
      const kind = notes.readUInt8(index * NOTE_BYTES)
      if (kind !== PARENT_NOTES.root && kind !== PARENT_NOTES.child) continue
      const type = readBytes(file, (page - 1) * size, 1).readUInt8()
      const isOfTable = type === INNER || type === LEAF
      const parent = notes.readUInt32BE(index * NOTE_BYTES + 1)
      if (kind === PARENT_NOTES.root && !isOfTable && !INDEX_PAGES.includes(type)) lostRoots.push(page)
      if (kind === PARENT_NOTES.child && isOfTable) children.set(parent, [...(children.get(parent) ?? []), page])
    }
  }
  return { children, lostRoots }
}

function listedIn(page: Buffer): Set<number> {
  if (page.readUInt8() !== INNER) return new Set()
  const cells = cellsOf(page, 12).map((at) => page.readUInt32BE(at))
  return new Set([...cells, page.readUInt32BE(8)])
}

function rowIdsOf(leaf: Buffer): number[] {
  return cellsOf(leaf, 8).flatMap((at) => {
    const length = readNumber(leaf, at)
    return length.value > 0 ? readNumber(leaf, length.end).value : []
  })
}

function cellsOf(page: Buffer, pointersAt: number): number[] {
  const count = Math.min(page.readUInt16BE(3), (page.length - pointersAt) / 2)
  const cells = Array.from({ length: count }, (_, index) => page.readUInt16BE(pointersAt + 2 * index))
  // A cell has at least four bytes; a lost one may seem to be anywhere.
  return cells.filter((at) => at >= pointersAt && at <= page.length - 4)
}

/** An inner page with these children, or without any, an empty leaf. */
function innerOrEmpty(size: number, children: readonly { child: number; last: number }[]): Buffer {
  const page = Buffer.alloc(size)
  let end = size
  const [rightmost, ...others] = children.toReversed()
  for (const [index, { child, last }] of others.toReversed().entries()) {
    const key = writeNumber(last)
    end -= 4 + key.length
    page.writeUInt32BE(child, end)
    page.set(key, end + 4)
    page.writeUInt16BE(end, 12 + 2 * index)
  }
  page.writeUInt8(rightmost ? INNER : LEAF)
  page.writeUInt16BE(others.length, 3)
  page.writeUInt16BE(end, 5)
  if (rightmost) page.writeUInt32BE(rightmost.child, 8)
  return page
}

/** Seven bits a byte, the highest first; all bytes but the last have the eighth. */
function readNumber(page: Buffer, at: number): { value: number; end: number } {
  let value = 0
  for (let end = at; end < page.length; end++) {
    const byte = page.readUInt8(end)
    value = value * 128 + (byte & 127)
    if (byte < 128) return { value, end: end + 1 }
  }
  return { value: 0, end: at }
}

function writeNumber(value: number): number[] {
  const bytes = [value % 128]
  for (let rest = Math.floor(value / 128); rest > 0; rest = Math.floor(rest / 128)) bytes.unshift((rest % 128) + 128)
  return bytes
}

const pageSizeOf = (file: number): number => readBytes(file, PAGE_SIZE_AT, 2).readUInt16BE()

/** Zeros stand for what lies beyond the end. */
function readBytes(file: number, at: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  readSync(file, bytes, 0, length, at)
  return bytes
}

function withFile<Result>(path: string, flags: string, act: (file: number) => Result): Result {
  const file = openSync(path, flags)
  try {
    return act(file)
  } finally {
    closeSync(file)
  }
}
