/*
 * Runs RemoteFiles against a scripted server held in memory, with the real client and the real
 * packet code between them. `filesBy` splits what the client writes into packets, looks up the
 * answer by request type and sends it back under the same id in a microtask. A test passes only
 * the answers that matter to it, and these replace the defaults. Scripts keep state in closures,
 * so a test can check what was left on the server, not only what a method returned.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Result } from '#rpc/methods'
import { listFolder } from '../files/entries.ts'
import { walker } from '../files/walk.ts'
import { SshReader } from '../ssh/wire.ts'
import { SftpClient } from './client.ts'
import { ResponseType, type Field, AttributeFlag, packet, packetSplitter, Request, Status, VERSION } from './packets.ts'
import { RemoteFiles } from './remote.ts'

/**
 * Holds what follows the request id, which `filesBy` puts in. A size has to be a bigint, since it
 * takes eight bytes.
 */
type Reply = [type: number, ...fields: Field[]]
/**
 * Keyed by request type. The reader is already past the id, so the first string it gives is the
 * path or the handle.
 */
type Script = Record<number, (request: SshReader) => Reply>

/**
 * The high bits are the file type and the low nine the permissions: 0o100644 is a regular file
 * with rw-r--r--.
 */
const [FILE, FOLDER, LINK] = [0o100644, 0o040755, 0o120777]
const OK: Reply = [ResponseType.STATUS, Status.OK]
const END: Reply = [ResponseType.STATUS, Status.END]
/**
 * `Status` has no entry for it, so `failureOf` turns it into SFTP_FAILURE, the kind for which
 * RemoteFiles looks for a better reason.
 */
const FAILURE = 4
const MISSING: Reply = [ResponseType.STATUS, Status.NO_SUCH_FILE]
const { signal } = new AbortController()

const facts = (mode: number): Reply => [ResponseType.ATTRS, AttributeFlag.MODE, mode]
/**
 * The empty buffer is the `ls -l` text, so `hasMore` is false for these entries. With one name,
 * the reply also answers REALPATH and READLINK.
 */
const names = (list: string[], mode: number): Reply => [
  ResponseType.NAME,
  list.length,
  ...list.flatMap((name) => [Buffer.from(name), Buffer.of(), AttributeFlag.MODE, mode]),
]
const numbered = (count: number, stem: string): string[] => Array.from({ length: count }, (_, index) => stem + index)

/** The files of a scripted server, on which every path is a folder unless the script says otherwise. */
function filesBy(script: Script, extensions: string[] = [], complaint?: string): Promise<RemoteFiles> {
  // The script is spread last, so its entries win. READDIR and OPEN have no default: a test that
  // needs them must bring its own.
  const answers: Script = {
    [Request.REALPATH]: () => names(['/'], FOLDER),
    [Request.STAT]: () => facts(FOLDER),
    [Request.LSTAT]: () => facts(FOLDER),
    // The path serves as the handle, so a later READDIR can tell which folder is meant.
    [Request.OPENDIR]: (request) => [ResponseType.HANDLE, request.string()],
    [Request.CLOSE]: () => OK,
    ...script,
  }
  const write = packetSplitter((bytes) => {
    const request = new SshReader(bytes.subarray(1))
    const id = request.uint32()
    // INIT carries the version where other requests have their id, and its answer has no id
    // either.
    if (bytes[0] === Request.INIT) {
      const offered = extensions.flatMap((name) => [Buffer.from(name), Buffer.from('1')])
      // `client` is assigned only below. A microtask runs after that, even if the greeting is
      // written while the client is being constructed.
      return queueMicrotask(() => client.receive(packet(ResponseType.VERSION, [VERSION, ...offered])))
    }
    const [type, ...fields] = answers[bytes[0]!]!(request)
    queueMicrotask(() => client.receive(packet(type, [id, ...fields])))
  })
  const client = new SftpClient({ write, close: () => {}, isTypedBeside: () => false })
  return RemoteFiles.open(client, {
    sha256: async () => undefined,
    overwrite: async () => false,
    // Undefined makes `RemoteFiles.isAlike` fall back to the listing of the folder.
    isAlike: async () => undefined,
    complaint: async () => complaint,
  })
}

/** Each folder returns this many batches, and then ends. */
function inBatches(count: number, batch: (index: number) => Reply): Script {
  // Counted by handle, so every folder gets its own batches, and requests sent ahead past the last
  // one get END.
  const sent = new Map<string, number>()
  return {
    [Request.READDIR](request) {
      const folder = request.text()
      const index = sent.get(folder) ?? 0
      sent.set(folder, index + 1)
      return index < count ? batch(index) : END
    },
  }
}

// More hangs on a file if its mode is followed by "+" or "@", or if its link count is neither 0
// nor 1. So 12 names give false, while a line without a mode, such as "page", counts as bare.
test.each([
  ['-rw-r--r--    1 web web', true],
  ['-rw-r--r--.   1 web web', true],
  ['-rw-rw-r--+   1 web web', false],
  ['-rw-r--r--   12 web web', false],
  ['page', true],
])('without commands, the list of a folder tells whether more hangs on a file: %s', async (line, isAlike) => {
  const reply: Reply = [ResponseType.NAME, 1, Buffer.from('page'), Buffer.from(line), AttributeFlag.MODE, FILE]
  const files = await filesBy(inBatches(1, () => reply))
  expect(await files.isAlike('/part', '/page')).toBe(isAlike)
})

test('40,000 entries are listed, even if they arrive one by one', async () => {
  const files = await filesBy(inBatches(40_000, (index) => names([`report-${index}.txt`], FILE)))
  const parts: Result<'fs.list'>['entries'][] = []
  const { entries } = await listFolder(files, '/srv/reports', false, signal, (part) => parts.push(part))
  // Entries arrive partly through the callback and partly in the result, so both are added up.
  expect([parts.flat().length + entries.length, entries.at(-1)?.name]).toEqual([40_000, 'report-39999.txt'])
  // Every terminal waits while a part is turned into text.
  expect(Math.max(...parts.map(({ length }) => length))).toBeLessThan(1000)
})

// Each packet stays below the 1 MiB that `packetSplitter` accepts, so the limits of the listing
// are what fails. The "." entries are dropped by `readChildren`, which makes every batch an empty
// one.
test.each<[string, Script, string]>([
  ['short names without end', inBatches(Infinity, () => names(numbered(1000, ''), FILE)), 'more than 250000 entries'],
  ['long names without end', inBatches(Infinity, () => names(['x'.repeat(500_000)], FILE)), 'paths are too long'],
  ['nothing without end', inBatches(Infinity, () => names(['.'], FOLDER)), 'has no end'],
  [
    'links with huge targets',
    {
      ...inBatches(1, () => names(numbered(10_000, ''), LINK)),
      [Request.READLINK]: () => names(['x'.repeat(900_000)], 0),
    },
    'too many to be shown',
  ],
])('a listing of %s fails, and the channel stays usable', async (_, script, message) => {
  const files = await filesBy(script)
  await expect(listFolder(files, '/a', true, signal, () => {})).rejects.toThrow(message)
  expect(await files.realpath('.')).toBe('/')
})

test.each([
  ['wide', numbered(10, ''), 'more than 500 entries: /a'],
  ['deep', ['x'.repeat(100)], 'paths are too long: /a'],
])('removing an endless %s tree fails before anything is deleted', async (_, children, message) => {
  // Every path is a folder with the same children, so the tree has no end: ten per folder give 1 +
  // 10 + 100 + 1000 entries, while the deep one adds 101 characters to the path at each level.
  const files = await filesBy(inBatches(1, () => names(children, FOLDER)))
  const leave = vi.fn()
  await expect(walker(files, signal, 500)('/a', await files.stat('/a'), { leave })).rejects.toThrow(message)
  expect(leave).not.toHaveBeenCalled()
})

test.each([
  ["OpenSSH's", false],
  ["the standard's", true],
])('a link is created correctly on a server that takes the arguments in %s order', async (_, isLinkFirst) => {
  const links = new Map<string, string>()
  const files = await filesBy({
    [Request.SYMLINK](request) {
      const [first, second] = [request.text(), request.text()]
      const [link, target] = isLinkFirst ? [first, second] : [second, first]
      if (!link.startsWith('/mine/')) return [ResponseType.STATUS, Status.PERMISSION_DENIED]
      links.set(link, target)
      return OK
    },
    // Succeeds only for the name that became the link, which is how the client learns the order
    // from its test link.
    [Request.REMOVE]: (request) => (links.delete(request.text()) ? OK : MISSING),
  })
  await expect(files.symlink('/mine/a', '/theirs/link')).rejects.toThrow('Permission denied: /theirs/link')
  // The detection in /theirs was refused, so the first call detects anew, and the second waits for
  // that same result.
  await Promise.all([files.symlink('/mine/a', '/mine/one'), files.symlink('b', '/mine/two')])
  expect(Object.fromEntries(links)).toEqual({ '/mine/one': '/mine/a', '/mine/two': 'b' })
})

test('a new folder gets its permissions also where the host can only follow links, but a link does not', async () => {
  const changed: string[] = []
  const script: Script = {
    // The extension is offered but refused, so `changeItself` asks LSTAT whether SETSTAT, which
    // follows links, may be used instead.
    [Request.EXTENDED]: () => [ResponseType.STATUS, Status.UNSUPPORTED],
    [Request.LSTAT]: (request) => facts(request.text() === '/link' ? LINK : FOLDER),
    [Request.SETSTAT](request) {
      changed.push(request.text())
      return OK
    },
  }
  const files = await filesBy(script, ['lsetstat@openssh.com'])
  await files.changeItself('/folder', { mode: 0o750 })
  await expect(files.changeItself('/link', { mode: 0o750 })).rejects.toThrow()
  expect(changed).toEqual(['/folder'])
})

test('a used-up quota is called so, though the protocol has no word for it', async () => {
  const script: Script = {
    [Request.OPEN]: (request) => [ResponseType.HANDLE, request.string()],
    [Request.WRITE]: () => [ResponseType.STATUS, FAILURE],
  }
  // No extension tells the free space, so the reason can come only from the complaint of the
  // shell.
  const files = await filesBy(script, [], "head: error writing 'standard output': Disk quota exceeded")
  const file = await files.open('/home/file', 'create')
  await expect(file.write(0, Buffer.of(1))).rejects.toMatchObject({ details: { variant: 'EDQUOT' } })
})

test('where no file can be replaced, no drop leaves it missing', async () => {
  const renames: [path: string, repliesBefore: number][] = []
  const removed: string[] = []
  let replies = 0
  const files = await filesBy({
    [Request.LSTAT]: () => facts(FILE),
    [Request.REMOVE](request) {
      removed.push(request.text())
      return OK
    },
    [Request.RENAME](request) {
      // Runs just before the reply is delivered, so `replies` counts the renames answered so far.
      queueMicrotask(() => replies++)
      return renames.push([request.text(), replies]) === 1 ? [ResponseType.STATUS, FAILURE] : OK
    },
  })
  await files.replace('/new', '/old')
  // Both later renames saw one reply, so they were sent together. Had the second waited for the
  // first, its count would be 2.
  expect(renames).toEqual([
    ['/new', 0],
    ['/old', 1],
    ['/new', 1],
  ])
  // This is the old file, moved aside under the name of the new one plus an id.
  expect(removed).toEqual([expect.stringMatching(/^\/new\.[0-9a-f-]{36}$/)])
})

test('as on Windows: no staging file is left where one that is being written cannot be opened again', async () => {
  const made = new Map<string, 'open' | 'closed'>()
  const script: Script = {
    [Request.OPEN](request) {
      const path = request.text()
      if (made.has(path)) return [ResponseType.STATUS, FAILURE]
      made.set(path, 'open')
      return [ResponseType.HANDLE, Buffer.from(path)]
    },
    [Request.WRITE]: () => OK,
    [Request.CLOSE](request) {
      made.set(request.text(), 'closed')
      return OK
    },
    [Request.REMOVE](request) {
      const path = request.text()
      // The staging file can be deleted only after its handle is closed, so the order of the
      // cleanup matters.
      if (made.get(path) === 'open') return [ResponseType.STATUS, FAILURE]
      return made.delete(path) ? OK : MISSING
    },
  }
  // Extra channels are asked for only while the client is held up, and staging also needs the
  // copy-data extension offered below.
  const heldUp = vi.spyOn(SftpClient.prototype, 'isHeldUp', 'get').mockReturnValue(true)
  onTestFinished(() => heldUp.mockRestore())
  const files = await filesBy(script, ['copy-data'])
  const extras: string[] = []
  // Both connections share one script and thus `made`, as two channels to the same host would.
  files.openExtra = async () => ({ files: await filesBy(script), close: () => extras.push('closed') })
  const file = await files.open('/far', 'create')
  await file.write(0, Buffer.of(1))
  await expect.poll(() => extras).toEqual(['closed', 'closed'])
  await file.close()
  expect([...made]).toEqual([['/far', 'closed']])
})

test('a file is refused if a link leads to another one while it is opened', async () => {
  const found = { path: '/file', facts: { size: 5, mode: FILE, mtime: 0 } }
  const script = (size: bigint): Script => ({
    [Request.OPEN]: () => [ResponseType.HANDLE, Buffer.of(1)],
    [Request.FSTAT]: () => [ResponseType.ATTRS, AttributeFlag.SIZE | AttributeFlag.MODE, size, FILE],
    [Request.CLOSE]: () => OK,
  })
  // With this extension and a home that is no Windows path, the facts of the handle are final, and
  // LSTAT is not asked.
  const open = async (size: bigint) => (await filesBy(script(size), ['lsetstat@openssh.com'])).openFound(found, 'write')
  await open(5n)
  await expect(open(4n)).rejects.toMatchObject({ kind: 'FILE_CHANGED' })
})

test.each([
  ['the path', 7, 'read'],
  ['the handle', 8, 'write'],
] as const)(
  'as on Windows: a file is found again by what was told of %s, though the other says else',
  async (...row) => {
    const [, size, access] = row
    const about = (bytes: bigint): Reply => [ResponseType.ATTRS, AttributeFlag.SIZE | AttributeFlag.MODE, bytes, FILE]
    const script: Script = {
      [Request.OPEN]: () => [ResponseType.HANDLE, Buffer.from('handle')],
      [Request.LSTAT]: () => about(7n),
      [Request.FSTAT]: () => about(8n),
    }
    // Without the extension a match with either answer is enough: 7 fits the path and 8 the
    // handle, but 9 fits neither.
    const files = await filesBy(script)
    const found = { path: '/file', facts: { size, mode: FILE, mtime: 0 } }
    await expect(files.openFound(found, access)).resolves.toBeDefined()
    await expect(files.openFound({ ...found, facts: { ...found.facts, size: 9 } }, access)).rejects.toThrow('changed')
  },
)
