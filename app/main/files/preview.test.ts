/*
 * Runs previews end to end: files are written where a test SSH server can read them, opened
 * through IPC, and fetched by calling the registered scheme handler directly. Each test builds its
 * own main process with one host and one SFTP channel, while the server is shared by all of them.
 * The tests cover byte ranges, the ways in which an address stops working, a crash of the core,
 * and the files that get text or a refusal instead of an address.
 */
import { randomBytes } from 'node:crypto'
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { containerWithHosts, PNG } from '../../../test/main/files.ts'
import { killCore } from '../../../test/system/processes.ts'
import { makeFolder, type SshServer, startSshServer } from '../../../test/servers/sshd.ts'
import { PREVIEW_SCHEME } from './preview.ts'

/**
 * Over 700,000 bytes, so a whole body needs at least three reads of 256 KiB. The random tail makes
 * a wrong offset show up in the comparison.
 */
const PICTURE = Buffer.concat([PNG, randomBytes(700_000)])
const SIZE = PICTURE.length

let server: SshServer
beforeAll(async () => {
  server = await startSshServer()
})
afterAll(() => server.stop())

function remote(name: string, content: string | Buffer): string {
  const path = join(makeFolder(server), name)
  writeFileSync(path, content)
  return path
}

async function setUp() {
  const main = await containerWithHosts()
  const { sftpId } = await main.invoke('sftp.open', { hostId: await main.addHost(server) })
  const open = (path: string, window = main.window) =>
    window.invoke('preview.open', { target: { kind: 'sftp', sftpId }, path })
  // Plays the part of the browser: `pageId` says which window asks, and a range header is sent
  // only when one is given.
  const ask = (url = '', { range = '', method = 'GET', pageId = main.window.pageId } = {}) =>
    main.desktop.schemes.get(PREVIEW_SCHEME)!({ url, method, pageId, headers: range ? { range } : {} })
  return { ...main, sftpId, open, ask }
}

test('an image is served as a whole and by ranges, only to its own window', async () => {
  const { open, ask, openWindow } = await setUp()
  const { url, ...info } = await open(remote('a.png', PICTURE))
  expect(info).toMatchObject({ kind: 'image', mime: 'image/png', name: 'a.png', size: SIZE })
  // Here `end` is exclusive, as in subarray, while the header names the last byte: 0 and 1 stand
  // for "bytes 0-0" and a length of 1. An end beyond the file is cut to its size.
  for (const [range, status, start, end] of [
    ['', 200, 0, SIZE],
    ['bytes=0-0', 206, 0, 1],
    ['bytes=-4', 206, SIZE - 4, SIZE],
    ['bytes=5-9999999', 206, 5, SIZE],
  ] as const) {
    const answer = await ask(url, { range })
    expect(answer).toMatchObject({
      status,
      headers: { 'Content-Length': `${end - start}`, 'Content-Type': 'image/png' },
    })
    expect(answer.headers['Content-Range']).toBe(range ? `bytes ${start}-${end - 1}/${SIZE}` : undefined)
    expect((await buffer(answer.body!)).equals(PICTURE.subarray(start, end))).toBe(true)
  }
  const other = await openWindow()
  const refusals = await Promise.all([
    ask(url, { range: `bytes=${SIZE}-` }),
    ask(url, { method: 'HEAD' }),
    ask(url, { method: 'POST' }),
    ask(url, other),
    ask(url!.replace('//f/', '//g/')),
  ])
  // An answer with a body would show up here as an object instead of a number. HEAD therefore
  // proves with its 200 that it has none, and another window gets the same 404 as a wrong address.
  expect(refusals.map(({ status, body }) => body ?? status)).toEqual([416, 200, 405, 404, 404])
  expect(refusals[0].headers['Content-Range']).toBe(`bytes */${SIZE}`)
})

test('an address expires with its preview, its window and its channel, even during a request', async () => {
  const { invoke, open, ask, openWindow, sftpId } = await setUp()
  const path = remote('a.png', PICTURE)
  const other = await openWindow()
  const [closed, ofChannel, ofWindow] = [await open(path), await open(path), await open(path, other)]
  // The first chunk is taken before the preview closes, so the next one must fail in a body that
  // is already under way.
  const reading = (await ask(closed.url)).body![Symbol.asyncIterator]()
  await reading.next()
  await invoke('preview.close', closed)
  await expect(reading.next()).rejects.toThrow('preview closed')
  await other.frame.reload()
  expect((await ask(ofWindow.url, other)).status).toBe(404)
  // The address keeps the size from its opening. Only 10 bytes arrive, the next read is empty, and
  // the body fails instead of ending early.
  truncateSync(path, 10)
  await expect(buffer((await ask(ofChannel.url)).body!)).rejects.toThrow('shorter than expected')
  // The failed read above did not remove the address, so this 404 comes from closing the channel.
  await invoke('sftp.close', { sftpId })
  expect((await ask(ofChannel.url)).status).toBe(404)
})

test('a local file is still served after a crash of the core', async () => {
  const { invoke, ask, sidecar } = await setUp()
  // A local target needs no SFTP channel, so the address can outlive the core that was running
  // when it was opened.
  const { url } = await invoke('preview.open', { target: { kind: 'local' }, path: remote('a.png', PICTURE) })
  const crashed = new Promise((resolve) => sidecar.onCrash(resolve))
  killCore()
  await crashed
  expect((await buffer((await ask(url)).body!)).equals(PICTURE)).toBe(true)
})

test('text is returned immediately, and other files with the reason why they cannot be shown', async () => {
  const { open } = await setUp()
  // The less obvious rows: a NUL after 5000 letters still rules out text, 2 ** 20 + 1 is one byte
  // over the limit, and a PNG named .jpg is refused because name and content disagree.
  for (const [path, shown] of [
    [remote('notes', 'grüße'), { kind: 'text', text: 'grüße' }],
    [remote('late', `${'a'.repeat(5000)}\0`), { kind: 'none', reason: 'unsupported' }],
    [remote('long', 'a'.repeat(2 ** 20 + 1)), { kind: 'none', reason: 'tooLarge', maxBytes: 2 ** 20 }],
    [remote('a.jpg', PNG), { kind: 'none', reason: 'mismatch' }],
    [remote('empty', ''), { kind: 'none', reason: 'empty' }],
    ['/tmp/', { kind: 'none', reason: 'unsupported', name: 'tmp' }],
  ] as const)
    expect(await open(path)).toMatchObject(shown)
})
