// Feeds damaged input to the core's parsers. Each must finish, with a result or an expected error. Pass a seed as
// argument to repeat a run.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { Duplex } from 'node:stream'
import { isDeepStrictEqual } from 'node:util'
import { pathBytes, pathText } from '#core/files/names'
import { serveSocks } from '#core/forwards/socks'
import { readKeyFile } from '#core/keys/key-file'
import { readCertificateLine } from '#core/keys/public-line'
import { SftpClient } from '#core/sftp/client'
import { ResponseType, type Field, AttributeFlag, packet } from '#core/sftp/packets'
import { RemoteFiles } from '#core/sftp/remote'
import { GREETINGS } from '#core/sockets/proxy'
import { TelnetProtocol } from '#core/terminals/telnet-protocol'
import { RpcError } from '#rpc/errors'
import { makeKey } from '../../test/servers/sshd.ts'
import { random } from '../shared/random.ts'

const CASES = 10_000
const HANG_MS = 5000

/**
 * Makes one to three changes to a copy. Each inserts up to four bytes, with 0, 255 and small
 * numbers favoured. Half of the time it removes as many as it inserts, which keeps the length
 * unless the end is near; otherwise it removes up to four, or everything behind the position.
 */
function damage(good: Buffer): Buffer {
  const bytes = [...good]
  for (let count = 1 + random(3); count > 0; count--) {
    const some = Array.from({ length: random(5) }, () => [0, 255, random(256), random(8)][random(4)]!)
    bytes.splice(random(bytes.length + 1), [some.length, some.length, random(5), bytes.length][random(4)]!, ...some)
  }
  return Buffer.from(bytes)
}

/**
 * Each piece but for an empty input has at least one byte, so the recursion ends. Of five bytes,
 * `at` 2 gives a piece of two and cuts the other three again; `at` 5 or 6 leaves them whole.
 */
function cut(bytes: Buffer): Buffer[] {
  const at = 1 + random(bytes.length + 1)
  return at >= bytes.length ? [bytes] : [bytes.subarray(0, at), ...cut(bytes.subarray(at))]
}

/** Sends the bytes in pieces, and then nothing more. */
function peerSending(bytes: Buffer): Duplex {
  const pieces = cut(bytes)
  const peer = new Duplex({
    // Each piece is pushed in a later turn of the event loop, so a parser has to wait in the
    // middle of a message. When none is left, null ends the stream.
    read: () => void setImmediate(() => peer.push(pieces.shift() ?? null)),
    write: (_bytes, _encoding, done) => done(),
  })
  return peer
}

const isOurs = (error: unknown): boolean => error instanceof RpcError
/** Whether an error is expected. A RangeError or TypeError would be a bug in the parser. */
const isExpectedError = (error: unknown): boolean => isOurs(error) || (error instanceof Error && error.name === 'Error')

async function fuzz(
  name: string,
  samples: Buffer[],
  isMeant: (error: unknown) => boolean,
  read: (bytes: Buffer, index: number) => unknown,
): Promise<void> {
  // The undamaged samples go first and outside the `try`: if one of them is refused, the run
  // stops, since damaging it would test little.
  for (const [index, sample] of samples.entries()) await read(sample, index)
  let refused = 0
  for (let count = 0; count < CASES; count++) {
    const index = random(samples.length)
    const bytes = damage(samples[index]!)
    // The message holds the damaged bytes as hex, so a failing case can be repeated without the
    // seed.
    const fail = (why: unknown): never => {
      throw new Error(`${name}, sample ${index}: ${bytes.toString('hex')}`, { cause: why })
    }
    // This is for a promise that never settles. `fail` then throws from the timer, where nothing
    // catches it, and that ends the process with the bytes in the message.
    const timer = setTimeout(fail, HANG_MS, 'it hangs')
    try {
      await read(bytes, index)
    } catch (error) {
      // An error that is not meant ends the run. Where `isMeant` is always false, as for names and
      // telnet, the parser has to accept whatever it gets.
      if (!isMeant(error)) fail(error)
      refused++
    }
    clearTimeout(timer)
  }
  console.log(`${name}: ${CASES} cases, ${refused} refused, no fault`)
}

/**
 * Latin-1 makes one byte of each character, so `\xe9` below becomes a single byte that is not
 * valid UTF-8.
 */
const text = (value: string): Buffer => Buffer.from(value, 'latin1')
const hex = (digits: string): Buffer => Buffer.from(digits.replaceAll(' ', ''), 'hex')

/**
 * The flags announce which fields follow, and the order of the fields is fixed. The size of 5 fits
 * the five bytes of `hello` in the DATA reply.
 */
const facts: Field[] = [
  AttributeFlag.SIZE | AttributeFlag.OWNER | AttributeFlag.MODE | AttributeFlag.TIMES,
  5n,
  1,
  1,
  0o100644,
  7,
  7,
]
/**
 * The replies stand in the order in which `talk` makes its requests. After VERSION, the first
 * number of each is the id of the request it answers, from 0 to 7, so another call in `talk` needs
 * another reply here at the same place.
 */
const replies = [
  packet(ResponseType.VERSION, [3, text('limits@openssh.com'), text('1')]),
  packet(ResponseType.NAME, [0, 1, text('/home'), text(''), 0]),
  packet(ResponseType.EXTENDED, [1, 262_144n, 261_120n, 261_120n, 0n]),
  packet(ResponseType.ATTRS, [2, ...facts]),
  packet(ResponseType.HANDLE, [3, text('h')]),
  packet(ResponseType.DATA, [4, text('hello')]),
  packet(ResponseType.HANDLE, [5, text('d')]),
  packet(ResponseType.NAME, [
    6,
    2,
    text('caf\xe9'),
    text(''),
    ...facts,
    text('...'),
    text(''),
    AttributeFlag.MORE,
    1,
    text('a'),
    text('b'),
  ]),
  packet(ResponseType.STATUS, [7, 1, text('End of file'), text('')]),
]
await fuzz('SFTP', replies, isOurs, async (bytes, index) => {
  const client = new SftpClient({ write() {}, close() {}, isTypedBeside: () => false })
  const talk = async (): Promise<void> => {
    const files = await RemoteFiles.open(client, {
      sha256: async () => undefined,
      overwrite: async () => false,
      isAlike: async () => false,
      complaint: async () => undefined,
    })
    const { size } = await files.stat('file')
    await (await files.open('file', 'read')).read(0, 5)
    const names: string[] = []
    await files.list('.', (batch) => names.push(...batch.map(({ name }) => name)))
    // A size beyond the safe integers would be inexact, and a name such as `..` or one with a
    // slash would lead out of the listed folder. The plain Error is not an RpcError, so `fuzz`
    // reports it.
    if (!Number.isSafeInteger(size) || names.some((name) => name === '..' || name.includes('/')))
      throw new Error('Let through')
  }
  const answer = async (): Promise<void> => {
    // Only one reply is damaged and the others stay good, so the client also gets to the later
    // steps.
    for (const reply of replies.with(index, bytes)) {
      for (const piece of cut(reply)) client.receive(piece)
      // Gives `talk` a turn to take the reply and send its next request before the next reply
      // comes.
      await new Promise(setImmediate)
    }
    // Damage can leave a request without its reply. Ending the client with an RpcError lets that
    // count as refused and not as a hang.
    client.end(new RpcError('CONNECTION_LOST'))
  }
  await Promise.all([talk(), answer()])
})

await fuzz(
  'names',
  [Buffer.from('a/é€😀\ufeff')],
  () => false,
  (bytes) => {
    // Bytes that are not valid UTF-8 must also survive the way through text and JSON, since a
    // changed name would mean another file.
    if (!pathBytes(JSON.parse(JSON.stringify(pathText(bytes))) as string).equals(bytes)) throw new Error('Changed')
  },
)

await fuzz(
  'telnet',
  [hex('fffd18 fffb01 fffd1f fffa1801fff0 6869 0d00 ffff fffb00 0d00 fffa2001fff0 fffc01')],
  () => false,
  (bytes) => {
    // The same bytes go through two fresh protocols, once whole and once in pieces. A command may
    // be cut at any byte, so the protocol has to keep what is unfinished between two calls of
    // `receive`.
    const [whole, inPieces] = [[bytes], cut(bytes)].map((pieces) => {
      const [shown, sent]: [number[], number[]] = [[], []]
      const protocol = new TelnetProtocol('xterm', 80, 24, {
        data: (some) => shown.push(...some),
        send: (some) => sent.push(...some),
        echo() {},
      })
      for (const piece of pieces) protocol.receive(piece)
      return { shown, sent }
    })
    if (!isDeepStrictEqual(whole, inPieces)) throw new Error('It depends on how the bytes are cut')
  },
)

const calls = [
  '050100 05010001 7f000001 0016',
  '05020002 05010003 0161 0016',
  `050100 05010004 ${'00'.repeat(16)} 0016`,
]
await fuzz('SOCKS callers', calls.map(hex), isExpectedError, (bytes) => serveSocks(peerSending(bytes), async () => {}))

const types = ['socks5', 'socks4', 'http'] as const
await fuzz(
  'proxies',
  [hex('0502 0100 05000003 0161 0016'), hex('005a000000000000'), text('HTTP/1.1 200 OK\r\n\r\n')],
  isExpectedError,
  (bytes, index) => {
    // The samples stand in the order of `types`, so the index of a damaged sample also selects the
    // greeting that reads it.
    const [type, endpoint] = [types[index]!, { host: 'host', port: 22 }]
    return GREETINGS[type](peerSending(bytes), { type, ...endpoint, username: 'ann' }, endpoint)
  },
)

const folder = mkdtempSync(`${tmpdir()}/velmarch-fuzz-`)
/**
 * The order matters below: the first three are also converted for PuTTY, and the second signs a
 * certificate for the first.
 */
const kinds = [
  [],
  ['-t', 'ecdsa'],
  ['-t', 'rsa', '-b', '1024'],
  ['-t', 'ecdsa', '-m', 'PKCS8'],
  ['-t', 'rsa', '-b', '1024', '-m', 'PEM'],
]
const keyFiles = kinds.map((args, index) => makeKey(`${folder}/${index}`, ...args))
const armoured = keyFiles.map((file) => readFileSync(file, 'utf8').trim().split('\n'))
const putty = keyFiles.slice(0, 3).map((file) => {
  execFileSync('puttygen', [file, '-o', `${file}.ppk`])
  return readFileSync(`${file}.ppk`)
})
execFileSync('ssh-keygen', [
  '-q',
  '-s',
  keyFiles[1]!,
  '-I',
  'id',
  '-n',
  'ann',
  '-O',
  'force-command=id',
  `${keyFiles[0]}.pub`,
])
const [certificateType, certificate] = readFileSync(`${keyFiles[0]}-cert.pub`, 'utf8').split(' ')
// All that is needed has been read into memory by now, so the fuzzing itself uses no files.
rmSync(folder, { recursive: true })

/**
 * The first and last lines are left out and the rest is decoded, so the damage hits the bytes of
 * the key and not their base64. Afterwards they are encoded again, between the same two lines.
 */
const bodies = armoured.map((lines) => Buffer.from(lines.slice(1, -1).join(''), 'base64'))
await fuzz('key files', bodies, isOurs, (bytes, index) =>
  readKeyFile(
    [armoured[index]![0], ...(bytes.toString('base64').match(/.{1,64}/g) ?? []), armoured[index]!.at(-1)].join('\n'),
  ).open(),
)
// These are damaged as text, headers included, and bytes that are no longer UTF-8 become
// replacement characters.
await fuzz('PuTTY files', putty, isOurs, (bytes) => readKeyFile(String(bytes)).open())
await fuzz('certificates', [Buffer.from(certificate!, 'base64')], isOurs, (bytes) =>
  readCertificateLine(`${certificateType} ${bytes.toString('base64')}`),
)
