/*
 * Checks telnet at two levels: whole sessions opened through a running core, and `TelnetProtocol`
 * alone, fed with hand-made bytes. One session talks to a real telnet daemon behind socat. The
 * others use `hostSending`, a bare socket whose every byte the test chooses, for servers that
 * behave oddly. The core and the daemon are shared by the whole run, while each bare host lasts
 * for one test.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { readStream, startCore } from '../../test/core/core.ts'
import { freePort, type ServerProgram, startServer } from '../../test/servers/servers.ts'
import { TelnetProtocol } from './telnet-protocol.ts'
import { asRoot } from '../../test/system/as-root.ts'

const folder = mkdtempSync(join(tmpdir(), 'velmarch-telnet-'))
let core: CoreClient
let server: ServerProgram
beforeAll(async () => {
  const login = join(folder, 'login')
  // The daemon runs this script in place of a login program, so no account is needed and the
  // prompt is known. It must be executable.
  writeFileSync(login, '#!/bin/sh\nPS1="ready> " exec /bin/sh -i\n', { mode: 0o755 })
  // With `fork`, socat starts a daemon for each connection and keeps listening.
  const address = (port: number): string => `TCP-LISTEN:${port},bind=127.0.0.1,fork,reuseaddr`
  ;[core, server] = await Promise.all([
    startCore(),
    startServer('socat', (port) => [address(port), `EXEC:/usr/sbin/in.telnetd -h -N -L ${login}`]),
  ])
})
afterAll(async () => {
  core.close()
  await server.stop()
  rmSync(folder, { recursive: true })
})

const SIZE = { cols: 80, rows: 24, termType: 'xterm' }

asRoot('a telnet session', async () => {
  const echoes: boolean[] = []
  core.onNotification('telnet.echo', ({ remoteEcho }) => echoes.push(remoteEcho))
  const { sid } = await core.methods['telnet.open']({ ...SIZE, endpoint: { host: 'localhost', port: server.port } })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  await until('ready> ')
  expect(echoes).toEqual([true])
  await stream.resize(100, 30)
  // The echoed command line still contains `$TERM`, so only the shell's result can match the next
  // check. `stty size` prints the rows first: 100 columns and 30 rows become `30 100`.
  stream.write('echo "<$TERM $(stty size)>"\r')
  await until('<xterm 30 100>')
  stream.write('exit\r')
  await expect(stream.exited).resolves.toEqual({ reason: 'exited' })

  const endpoint = { host: 'localhost', port: await freePort() }
  await expect(core.methods['telnet.open']({ ...SIZE, endpoint })).rejects.toMatchObject({
    code: 'TELNET_FAILED',
    details: { cause: { kind: 'CONNECTION_REFUSED' } },
  })
})

/** A terminal, connected to a host that sends these bytes and does not read yet. */
async function hostSending(bytes: string, termType: string) {
  // The accepted socket reads nothing until `host.resume()`, so a test decides when the core's
  // answers are taken.
  const listener = createServer({ pauseOnConnect: true }).listen(0, '127.0.0.1')
  await once(listener, 'listening')
  // Listened for before the open, which itself causes the connection; later the event could be
  // missed.
  const accepted = once(listener, 'connection') as Promise<[Socket]>
  const endpoint = { host: '127.0.0.1', port: (listener.address() as AddressInfo).port }
  const { sid } = await core.methods['telnet.open']({ ...SIZE, termType, endpoint })
  const [host] = await accepted
  // Stops only the listening; the accepted connection stays open.
  listener.close()
  onTestFinished(() => void host.destroy())
  // As latin1 each character is one byte, so `\xff` arrives as 255.
  host.write(bytes, 'latin1')
  const stream = core.stream(sid)
  return { host, stream, reader: readStream(stream) }
}

test('what is typed is shown if the server does not offer it, and never twice or as a password', async () => {
  const { host, stream, reader } = await hostSending('Username: ', 'xterm')
  host.resume()
  await reader.until('Username: ')
  // Each erase key shows as back, space, back, so two of them remove "mn" and the line ends as
  // "ann".
  stream.write('amn\x7f\x7fnn\r')
  await reader.until('Username: amn\b \b\b \bnn\r\n')
  host.write('Password: ')
  await reader.until('Password: ')
  // Registered before the password is typed. Waiting for it makes sure that the host has the
  // password before it prints the next prompt.
  const answered = once(host, 'data')
  stream.write('sesame\r')
  await answered
  host.write('switch>')
  await reader.until('Password: \r\nswitch>')
  // From now on, it returns each key without a word about it.
  host.on('data', (bytes: Buffer) => host.write(bytes))
  // The first "s" is shown locally, and its returned copy is removed. That match marks the server
  // as echoing, so later keys are shown only when they come back.
  for (const shown of ['s', 'sh', 'sho', 'show']) {
    stream.write(shown.at(-1)!)
    await reader.until(`switch>${shown}`)
  }
  // A doubled last key would stand between "show" and this text, and the check would fail.
  host.write(' end')
  await reader.until('switch>show end')
})

test('a host that does not read the answers to its questions is paused until it does', async () => {
  const askForType = '\xff\xfa\x18\x01\xff\xf0'
  // Large enough to exceed the system's socket buffers.
  const questions = `${askForType.repeat(100)}${'.'.repeat(3000)}`.repeat(200)
  // Each question of 6 bytes asks for an answer of 1006: the name of 1000, a zero byte and 5 bytes
  // of framing. The 20,000 questions thus call for about 20 MB, which the host leaves unread.
  const { host, stream, reader } = await hostSending(`${questions}end`, 'x'.repeat(1000))
  await reader.until('.')
  // Each reply takes a turn of the event loop, in which the core could have read more.
  for (let turn = 0; turn < 50; turn++) await stream.resize(80, 24)
  // "end" is the very last output, so its absence shows that the core has stopped reading.
  expect(reader.text.endsWith('end')).toBe(false)
  host.resume()
  await reader.until('end')
})

test('an echo that is switched on and off within a chunk causes one event at most', async () => {
  const echoes: boolean[] = []
  onTestFinished(core.onNotification('telnet.echo', ({ remoteEcho }) => echoes.push(remoteEcho)))
  // The server's offer to echo and its withdrawal. The last one sent is an offer, so the state
  // differs once between start and end.
  const [on, off] = ['\xff\xfb\x01', '\xff\xfc\x01']
  const { reader } = await hostSending(`${(on + off).repeat(100)}${on}end`, 'xterm')
  await reader.until('end')
  expect(echoes).toEqual([true])
})

test('commands are parsed wherever the chunks are split', () => {
  const bytes = Buffer.from([
    255,
    253,
    24,
    255,
    250,
    24,
    1,
    255,
    240, // Asks for the type of the terminal.
    97,
    255,
    255,
    98,
    13,
    0,
    13,
    10,
    99, // Text with an escaped byte and two kinds of line end.
    255,
    241,
    255,
    251,
    39,
    255,
    251,
    1,
    255,
    251,
    1,
    100, // Nothing, an unknown offer, and the echo twice.
  ])
  // Each run gets a fresh parser, as options and half-read commands are kept between chunks. The
  // parts are joined because their number depends on the split.
  const run = (chunks: Buffer[]): [string, string, boolean[]] => {
    const [data, sent, echoes]: [Buffer[], Buffer[], boolean[]] = [[], [], []]
    const protocol = new TelnetProtocol('vt100', 80, 24, {
      data: (part) => data.push(part),
      send: (part) => sent.push(part),
      echo: (isRemote) => echoes.push(isRemote),
    })
    for (const chunk of chunks) protocol.receive(chunk)
    return [Buffer.concat(data).toString('latin1'), Buffer.concat(sent).toString('latin1'), echoes]
  }
  const whole = run([bytes])
  // The NUL after a carriage return is dropped and the line feed kept. The unknown offer is
  // declined, and the repeated echo offer gets no second answer.
  expect(whole).toEqual([
    'a\xffb\r\r\ncd',
    '\xff\xfb\x18' + '\xff\xfa\x18\0vt100\xff\xf0' + '\xff\xfe\x27' + '\xff\xfd\x01',
    [true],
  ])
  // Cuts at every position, so also inside commands, the escaped byte and the line ends.
  for (let cut = 1; cut < bytes.length; cut++) expect(run([bytes.subarray(0, cut), bytes.subarray(cut)])).toEqual(whole)
  expect(run(Array.from(bytes, (byte) => Buffer.of(byte)))).toEqual(whole)
})
