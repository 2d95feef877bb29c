/*
 * Runs `Copy` against real temporary folders, with `localFiles` standing for both the source and
 * the destination host. A fault is staged by spreading `localFiles` and overriding the one method
 * that is to fail, lag or report something odd. The tests about lost connections let `run` reject,
 * assign fresh `ends` to the same `Copy` and call `run` again, so that the plan, the answers and
 * the counters have to survive between attempts. Those with `resume` start a new `Copy` on what
 * already lies in the destination. The results are read from the disk, and from counters where the
 * disk alone cannot show that work was repeated.
 */
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { expect, test } from 'vitest'
import { RpcError } from '#rpc/errors'
import { temporaryFolder } from '../../test/system/folder.ts'
import { fileError, type FileSystem } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { partPath } from './begun.ts'
import { Copy, type CopyRequest } from './copy.ts'

/**
 * Passed as the clash handler where no question is expected. Since it throws, a needless question
 * cannot pass for an answer.
 */
const asksNothing = (): never => {
  throw new Error('Nothing is to be asked')
}

test('a copy whose destination is lost while its source is listed can go on with another connection', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/site`)
  for (const name of ['notes', 'site/page']) writeFileSync(`${here}/${name}`, 'text')
  // Holds back `src.stat`, so that the listing is still pending when the destination fails.
  const listing = Promise.withResolvers<void>()
  const src = { ...localFiles, stat: (path: string) => listing.promise.then(() => localFiles.stat(path)) }
  const lost = { ...localFiles, stat: (path: string) => Promise.reject(fileError('SFTP_FAILURE', path, 'lost')) }
  const request = { sources: [{ path: `${here}/notes` }, { path: `${here}/site` }], dir: `${here}/copy` }
  const copy = new Copy({ src, dst: lost }, request, async () => 'replace')
  const { signal } = new AbortController()
  const first = copy.run(signal)
  // Attached before the first run has ended, so the second starts as soon as the first rejects. If
  // `run` rejected without waiting for its own planning, two runs would then be filling the same
  // plan.
  const second = first.catch(() => {
    copy.ends = { src, dst: localFiles }
    return copy.run(signal)
  })
  // Lets the listing go on only after the rejected promises have been handled. Without this, `run`
  // would wait for its planning forever, and `first` would never settle.
  setImmediate(listing.resolve)
  await expect(first).rejects.toThrow('lost')
  await second
  expect(readFileSync(`${here}/copy/site/page`, 'utf8')).toBe('text')
  // The two are `notes` and `site/page`. A higher number would mean that the second attempt had
  // listed something again.
  expect(copy.plan.totalFiles).toBe(2)
})

test('a folder that somebody else creates in the same moment is used', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/site`)
  writeFileSync(`${here}/site/page`, 'text')
  const dst: FileSystem = {
    ...localFiles,
    // The folder appears just before the real call, which therefore finds it taken although the
    // lookup had found nothing. `Copy` looks at such an item again and then uses the folder.
    // Trying to create it once more would fail, since `mkdirSync` throws for a folder that exists.
    mkdir(path, mode) {
      mkdirSync(path)
      return localFiles.mkdir(path, mode)
    },
  }
  const copy = new Copy(
    { src: localFiles, dst },
    { sources: [{ path: `${here}/site` }], dir: `${here}/copy` },
    asksNothing,
  )
  await copy.run(new AbortController().signal)
  expect(readFileSync(`${here}/copy/site/page`, 'utf8')).toBe('text')
})

test('a folder that somebody creates in place of a file during a pause stays, and the file is left out', async () => {
  const here = temporaryFolder()
  writeFileSync(`${here}/notes`, 'text')
  // Nothing exists at the destination yet, so `rename` is the step that puts the finished part
  // file in place. Failing there leaves all of the content in the part file.
  const lost = { ...localFiles, rename: () => Promise.reject(new RpcError('CONNECTION_LOST', 'lost')) }
  const request = { sources: [{ path: `${here}/notes` }], dir: `${here}/copy` }
  const copy = new Copy({ src: localFiles, dst: lost }, request, async () => 'replace')
  const { signal } = new AbortController()
  await expect(copy.run(signal)).rejects.toThrow('lost')
  mkdirSync(`${here}/copy/notes`)
  copy.ends = { src: localFiles, dst: localFiles }
  await copy.run(signal)
  // With a single item left out, `failure` is that item's own error and not the general
  // `TRANSFER_FAILED`. The listing shows that the part file of the first attempt was deleted too.
  expect([copy.failure?.kind, readdirSync(`${here}/copy`)]).toEqual(['SFTP_EXISTS', ['notes']])
})

test('an answer still holds after the connection was lost twice', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/copy`)
  for (const [name, text] of [['notes', 'new'] as const, ['copy/notes', 'old'] as const])
    writeFileSync(`${here}/${name}`, text)
  const lose = () => Promise.reject(new RpcError('CONNECTION_LOST', 'lost'))
  let questions = 0
  const request = { sources: [{ path: `${here}/notes` }], dir: `${here}/copy` }
  const copy = new Copy({ src: localFiles, dst: localFiles }, request, async () => {
    questions++
    return 'replace'
  })
  const { signal } = new AbortController()
  // The first attempt is lost after the question, when the old file is about to be replaced. The
  // second is lost at `lstat`, so the answer must also outlive an attempt that fails while it
  // looks at the destination.
  for (const dst of [
    { ...localFiles, replace: lose },
    { ...localFiles, lstat: lose },
  ]) {
    copy.ends = { src: localFiles, dst }
    await expect(copy.run(signal)).rejects.toThrow('lost')
  }
  copy.ends = { src: localFiles, dst: localFiles }
  await copy.run(signal)
  expect([readFileSync(`${here}/copy/notes`, 'utf8'), questions]).toEqual(['new', 1])
})

test('a file that was put in place when its connection was lost is not copied again', async () => {
  const here = temporaryFolder()
  writeFileSync(`${here}/notes`, 'text')
  const lost = {
    ...localFiles,
    // The file is moved first and the error comes afterwards, as when only the reply is lost. The
    // copy cannot tell from the error that the move has succeeded.
    async rename(from: string, to: string) {
      await localFiles.rename(from, to)
      throw new RpcError('CONNECTION_LOST', 'lost')
    },
  }
  const request = { sources: [{ path: `${here}/notes` }], dir: `${here}/copy`, preserveMode: true }
  const copy = new Copy({ src: localFiles, dst: lost }, request, async () => 'keepBoth')
  const { signal } = new AbortController()
  await expect(copy.run(signal)).rejects.toThrow('lost')
  copy.ends = { src: localFiles, dst: localFiles }
  await copy.run(signal)
  // With `keepBoth`, taking the file for somebody else's would add a second one under another
  // name.
  expect(readdirSync(`${here}/copy`)).toEqual(['notes'])
  // The first attempt has counted the 4 bytes of `text`. An item that needs no more copying adds
  // its size less what was written, here 4 - 4 = 0, so the total stays at 4.
  expect([copy.bytesDone, copy.filesDone]).toEqual([4, 1])
})

test('a file goes on from its part file though the server still writes what arrived before a drop', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/copy`)
  writeFileSync(`${here}/notes`, 'all of the text')
  const facts = await localFiles.stat(`${here}/notes`)
  // The name depends on the mark and on the source's path and facts, so these must match what the
  // copy will use, or it would not find this part file.
  const part = partPath(localFiles, `${here}/copy/notes`, '0123456789ab', { from: `${here}/notes`, facts })
  writeFileSync(part, 'all ')
  let created = 0
  const dst: FileSystem = {
    ...localFiles,
    open: (path, opening, mode) =>
      localFiles.open(path, opening, mode).finally(() => opening === 'create' && created++),
    openFound(found, access) {
      // Two more bytes arrive between the lookup, which saw 4, and the opening. The facts in
      // `found` are then out of date. Once a lookup has seen 6 bytes, this does nothing more.
      if (found.facts.size === 4) writeFileSync(part, 'all of')
      return localFiles.openFound(found, access)
    },
  }
  const request = { sources: [{ path: `${here}/notes` }], dir: `${here}/copy`, mark: '0123456789ab', resume: true }
  await new Copy({ src: localFiles, dst }, request, async () => 'replace').run(new AbortController().signal)
  // Zero creations show that the copy went on from the part file; the right text alone would not,
  // as a fresh start gives the same.
  expect([readFileSync(`${here}/copy/notes`, 'utf8'), created]).toEqual(['all of the text', 0])
})

// Both new texts have 16 bytes, so their size cannot tell them apart. Only the first still begins
// with the 5 bytes of `first` that had arrived; the other has to be created anew.
test.each([
  ['continued', 'first and second', 0],
  ['written anew', 'other and second', 1],
])(
  'after a drop, a log that was %s meanwhile goes on only if it still begins with what has arrived',
  async (...row) => {
    const [, text, created] = row
    const here = temporaryFolder()
    writeFileSync(`${here}/log`, 'first')
    // An old date makes sure that the later write changes the date of the log, however quickly the
    // test runs.
    utimesSync(`${here}/log`, 1, 1)
    const lost = { ...localFiles, rename: () => Promise.reject(new RpcError('CONNECTION_LOST', 'lost')) }
    const copy = new Copy(
      { src: localFiles, dst: lost },
      { sources: [{ path: `${here}/log` }], dir: `${here}/copy` },
      asksNothing,
    )
    const { signal } = new AbortController()
    await expect(copy.run(signal)).rejects.toThrow('lost')
    writeFileSync(`${here}/log`, text)
    let count = 0
    const open: FileSystem['open'] = async (path, opening, mode) => {
      const file = await localFiles.open(path, opening, mode)
      if (opening === 'create') count++
      return file
    }
    // Creations are counted from here on, so the part file that the first attempt created is left
    // out of the number.
    copy.ends = { src: localFiles, dst: { ...localFiles, open } }
    await copy.run(signal)
    expect([readFileSync(`${here}/copy/log`, 'utf8'), count]).toEqual([text, created])
  },
)

test('a log that grows with every reply is copied as far as it went', async () => {
  const here = temporaryFolder()
  writeFileSync(`${here}/log`, 'first line\n')
  const src: FileSystem = {
    ...localFiles,
    async open(path, opening, mode) {
      const file = await localFiles.open(path, opening, mode)
      const read: typeof file.read = (position, length) => {
        // The log grows by 13 bytes before each read, so a copy that reads until the end would
        // keep chasing it. The limit lets even such a copy end, but near 10,000 bytes, which the
        // last check refuses.
        if (statSync(path).size < 10_000) appendFileSync(path, 'another line\n')
        return file.read(position, length)
      }
      return { ...file, read }
    },
  }
  const request = { sources: [{ path: `${here}/log` }], dir: `${here}/copy` }
  await new Copy({ src, dst: localFiles }, request, asksNothing).run(new AbortController().signal)
  const copied = readFileSync(`${here}/copy/log`, 'utf8')
  expect(readFileSync(`${here}/log`, 'utf8').startsWith(copied)).toBe(true)
  expect(copied.length).toBeLessThan(1000)
})

test('the large half of a file that an attempt could not finish is not taken for a newer one', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/copy`)
  for (const [path, megabytes] of [['disk', 80] as const, ['copy/disk', 70] as const]) {
    writeFileSync(`${here}/${path}`, '')
    // Extending an empty file fills it with zero bytes, so the 70 MiB are a true beginning of the
    // 80 MiB.
    truncateSync(`${here}/${path}`, megabytes * 1024 * 1024)
  }
  // With `since: 0`, the existing file is dated after the start of the copy. If that made it a
  // newer file, the copy would ask, and `asksNothing` would throw.
  const request = { sources: [{ path: `${here}/disk` }], dir: `${here}/copy`, resume: true, since: 0 }
  await new Copy({ src: localFiles, dst: localFiles }, request, asksNothing).run(new AbortController().signal)
  expect(statSync(`${here}/copy/disk`).size).toBe(80 * 1024 * 1024)
})

test('what was there before a copy began is not taken for newer, whatever time the host thinks it is', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/copy`)
  for (const name of ['first', 'older', 'newer']) writeFileSync(`${here}/${name}`, 'text')
  const inMinutes = (minutes: number): number => Date.now() + 60_000 * minutes
  const dst: FileSystem = {
    ...localFiles,
    async open(path, opening, mode) {
      const file = await localFiles.open(path, opening, mode)
      // Files that the copy opens report a clock 10 minutes ahead. `places.since` is taken from
      // such a date, not from the clock of this machine.
      return { ...file, stat: async () => ({ ...(await file.stat()), mtime: inMinutes(10) }) }
    },
  }
  const found: Record<string, boolean> = {}
  // Copies the names, notes for each clash whether the existing file was called newer, and returns
  // the start of the copy by the host's clock.
  const copy = async (names: string[], more?: Partial<CopyRequest>): Promise<number | undefined> => {
    const request = { sources: names.map((name) => ({ path: `${here}/${name}` })), dir: `${here}/copy`, ...more }
    const made = new Copy({ src: localFiles, dst }, request, async ({ name }, _path, _existing, isNewer) => {
      found[name] = isNewer
      return 'skip'
    })
    await made.run(new AbortController().signal)
    return made.places.since
  }
  const since = await copy(['first'])
  for (const name of ['older', 'newer']) writeFileSync(`${here}/copy/${name}`, 'other')
  // The host's start is at about +10 minutes, so +5 lies before it and +15 after it. Measured by
  // the local clock, both would look newer. `utimesSync` takes seconds, hence the division.
  utimesSync(`${here}/copy/older`, 0, inMinutes(5) / 1000)
  utimesSync(`${here}/copy/newer`, 0, inMinutes(15) / 1000)
  await copy(['older', 'newer'], { resume: true, since })
  expect(found).toEqual({ older: false, newer: true })
})

test('what lies in a linked folder is copied after an interruption, though the folder has the date of its source', async () => {
  const here = temporaryFolder()
  for (const name of ['site', 'copy', 'www']) mkdirSync(`${here}/${name}`)
  writeFileSync(`${here}/site/page`, 'new')
  writeFileSync(`${here}/www/page`, 'older')
  symlinkSync('../www', `${here}/copy/site`)
  // Set after the pages are written, since creating a file changes the date of its folder. `Copy`
  // dates folders last, so an equal date could pass for a finished folder, but here it says
  // nothing about the linked one.
  for (const name of ['site', 'www']) utimesSync(`${here}/${name}`, 1, 1)
  const request = { sources: [{ path: `${here}/site` }], dir: `${here}/copy`, resume: true }
  const copy = new Copy({ src: localFiles, dst: localFiles }, request, async () => 'replace')
  await copy.run(new AbortController().signal)
  expect([readFileSync(`${here}/www/page`, 'utf8'), copy.skipped]).toEqual(['new', 0])
})

// The modes are those before the file is put in place, after it, and at the end. In the first row,
// the folder is created as 0o755 and widened to 0o777 at once. In the second, it inherits setgid
// and stays 0o2755 until the files are in, then gets 0o2000 | 0o777 = 0o2777.
test.each([
  ['with its permissions', 0o755, [0o777, 0o777, 0o777]],
  ['with the setgid bit of the folder above', 0o2755, [0o2755, 0o2755, 0o2777]],
])('a new folder is filled and left %s', async (_, above, expected) => {
  const here = temporaryFolder()
  for (const name of ['uploads', 'copy']) mkdirSync(`${here}/${name}`)
  chmodSync(`${here}/uploads`, 0o777)
  chmodSync(`${here}/copy`, above)
  writeFileSync(`${here}/uploads/photo`, 'text')
  const modes: number[] = []
  const look = () => modes.push(statSync(`${here}/copy/uploads`).mode & 0o7777)
  const dst: FileSystem = {
    ...localFiles,
    // Takes away the bits that a umask of 022 would, whatever umask the tests run with.
    mkdir: (path, mode = 0o777) => localFiles.mkdir(path, mode & ~0o022),
    async rename(from, to) {
      // Whoever goes on after a crash finds the folder like this.
      look()
      await localFiles.rename(from, to)
      look()
    },
  }
  const request = { sources: [{ path: `${here}/uploads` }], dir: `${here}/copy`, preserveMode: true }
  await new Copy({ src: localFiles, dst }, request, asksNothing).run(new AbortController().signal)
  look()
  expect(modes).toEqual(expected)
})

test('a file that is too large for a memory card is left out, and everything else is copied', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/site`)
  for (const name of ['dump', 'page']) writeFileSync(`${here}/site/${name}`, name)
  const dst: FileSystem = {
    ...localFiles,
    async open(path, opening, mode) {
      const file = await localFiles.open(path, opening, mode)
      // The variant matters: a plain `SFTP_FAILURE` without one, in the middle of a file, counts
      // as a full destination and ends the whole copy.
      const write = () => Promise.reject(fileError('SFTP_FAILURE', path, 'file too large', 'EFBIG'))
      // The copy writes to a part file, so this relies on its name containing that of the file.
      return path.includes('dump') ? { ...file, write } : file
    },
  }
  const copy = new Copy(
    { src: localFiles, dst },
    { sources: [{ path: `${here}/site` }], dir: `${here}/card` },
    asksNothing,
  )
  await copy.run(new AbortController().signal)
  expect([copy.failure?.details?.variant, readdirSync(`${here}/card/site`)]).toEqual(['EFBIG', ['page']])
})

test('a copy on a memory card, which has only every other second, is not copied again', async () => {
  const here = temporaryFolder()
  mkdirSync(`${here}/card`)
  // The dates are one second apart, as when an odd second is rounded down to an even one. They
  // must still count as equal, or `keepBoth` would add a second photo.
  for (const [path, seconds] of [['photo', 1_600_000_001] as const, ['card/photo', 1_600_000_000] as const]) {
    writeFileSync(`${here}/${path}`, 'text')
    utimesSync(`${here}/${path}`, 0, seconds)
  }
  const request = { sources: [{ path: `${here}/photo` }], dir: `${here}/card`, resume: true }
  const copy = new Copy({ src: localFiles, dst: localFiles }, request, async () => 'keepBoth')
  await copy.run(new AbortController().signal)
  expect(readdirSync(`${here}/card`)).toEqual(['photo'])
})

test.each([
  ['is replaced', 'new'],
  ['does not fit on the disk', ''],
])('the source stays whole where it is written straight into a file, which then %s', async (_end, written) => {
  const here = temporaryFolder()
  mkdirSync(`${here}/to`)
  for (const [path, text] of Object.entries({ file: 'new', 'to/file': 'old' })) writeFileSync(`${here}/${path}`, text)
  const dst: FileSystem = {
    ...localFiles,
    // The account may write the file, but not its folder.
    open: (path) => Promise.reject(fileError('SFTP_PERMISSION_DENIED', path)),
    async openFound(found, access) {
      const file = await localFiles.openFound(found, access)
      if (written) return file
      return { ...file, write: () => Promise.reject(fileError('SFTP_FAILURE', found.path, 'No space left', 'ENOSPC')) }
    },
  }
  const request = { sources: [{ path: `${here}/file` }], dir: `${here}/to` }
  const copy = new Copy({ src: localFiles, dst }, request, async () => 'replace')
  // A full disk ends the run with an error instead of leaving the file out. It is swallowed here,
  // so that the contents can be checked in both cases.
  await copy.run(new AbortController().signal).catch(() => {})
  expect(['to/file', 'file'].map((path) => readFileSync(`${here}/${path}`, 'utf8'))).toEqual([written, 'new'])
})
