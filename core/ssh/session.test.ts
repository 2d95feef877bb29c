/*
 * Runs commands, shells and downloads side by side over one connection, on servers that are strict
 * about sessions: Dropbear behind a slowed line, and OpenSSH with a single session allowed. The
 * Dropbear tests share a core and a server but log in separately. Lost or repeated starts show up
 * in a file on the server or in an exit code. All of it runs only as root.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { connectTo, filesOf, readStream, startCore, startTransfer } from '../../test/core/core.ts'
import { startDropbear } from '../../test/servers/dropbear.ts'
import { startFarLine } from '../../test/servers/servers.ts'
import { type Login, makeFolder, startSshServer } from '../../test/servers/sshd.ts'

describe.runIf(process.getuid?.() === 0)('Dropbear, distant enough for a command to end while a channel starts', () => {
  let core: CoreClient
  let router: Login
  let stop: () => Promise<void>
  beforeAll(async () => {
    const dropbear = await startDropbear()
    const line = await startFarLine(dropbear.port, 20)
    core = await startCore()
    // The login leads to the line's port instead of Dropbear's own, so that the traffic takes the
    // slow way.
    router = { ...dropbear, port: line.port }
    stop = () => dropbear.stop().then(line.stop)
  })
  afterAll(() => {
    core.close()
    return stop()
  })

  async function shellAnswers(connId: string): Promise<void> {
    const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
    const stream = core.stream(sid)
    // The terminal echoes the typed line, which does not contain 42. Only a shell that has run it
    // prints that.
    stream.write('echo $((6 * 7))\n')
    await readStream(stream).until('42')
  }

  test('shells open beside short commands, and each command runs once', async () => {
    const connId = await connectTo(core, router)
    const command = `echo run >> ${makeFolder(router)}/runs`
    const count = async (): Promise<void> => {
      for (let round = 0; round < 4; round++) await core.methods['exec.run']({ connId, command })
    }
    const shells = async (): Promise<void> => {
      for (let round = 0; round < 4; round++) await shellAnswers(connId)
    }
    // Two loops of four commands run beside the shells, so the file must end up with 2 × 4 = 8
    // lines. A start that was lost gives fewer, one that was repeated gives more.
    await Promise.all([count(), count(), shells()])
    const { stdout } = await core.methods['exec.run']({ connId, command: command.replace('echo run >>', 'wc -l <') })
    expect(atob(stdout)).toBe('8\n')
  })

  test('a long command does not block others', async () => {
    const connId = await connectTo(core, router)
    const stopped = new AbortController()
    const long = core.methods['exec.run'](
      { connId, command: 'while echo; do sleep 1; done' },
      { signal: stopped.signal },
    )
    // The loop does not end by itself. The shell still gets its turn, because a start waits for
    // the program before it only up to a limit.
    await shellAnswers(connId)
    stopped.abort()
    await expect(long).rejects.toMatchObject({ code: 'CANCELLED' })
    // Shows that the cancelled command has not left the queue of starts blocked.
    expect(await core.methods['exec.run']({ connId, command: 'exit 3' })).toMatchObject({ exitCode: 3 })
  })

  test('files are downloaded without an SFTP server', async () => {
    const [from, dir] = [makeFolder(router), makeFolder(router)]
    const contents = [300_000, 10, 20, 30].map((size) => randomBytes(size))
    for (const [index, bytes] of contents.entries()) writeFileSync(`${from}/${index}`, bytes)
    const { done } = await startTransfer(core, {
      src: { target: await filesOf(core, router), paths: contents.map((_, index) => `${from}/${index}`) },
      dst: { target: { kind: 'local' }, dir },
      conflict: 'replace',
    })
    expect(await done).toMatchObject({ status: 'ok' })
    expect(contents.every((bytes, index) => bytes.equals(readFileSync(`${dir}/${index}`)))).toBe(true)
  })
})

test.runIf(process.getuid?.() === 0)(
  'commands run right after each other on a server that allows one session',
  async () => {
    // The server may still count a session that has just ended and refuse the next one. Whether
    // this happens is a matter of timing, hence the many rounds.
    const server = await startSshServer({ config: ['MaxSessions 1'] })
    const core = await startCore()
    onTestFinished(async () => {
      core.close()
      await server.stop()
    })
    const connId = await connectTo(core, server)
    for (let round = 0; round < 100; round++)
      expect(await core.methods['exec.run']({ connId, command: 'exit 3' })).toMatchObject({ exitCode: 3 })
  },
)
