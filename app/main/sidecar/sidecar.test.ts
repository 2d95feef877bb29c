/*
 * Checks where the core binary is looked up, and how Sidecar starts, shares, restarts and stops
 * the core process. The real binary serves for sharing and stopping. Small shell scripts, passed
 * in through the spawn option, play a core that crashes or stays silent.
 */
import { expect, test, vi } from 'vitest'
import { CORE_BINARY } from '../../../test/core/core.ts'
import { resolveCoreBinary } from './binary.ts'
import { Sidecar } from './sidecar.ts'
import { spawnStdioTransport } from './transport.ts'

/** Answers the greeting, and dies at the next message. */
const SHORT_LIVED = `read -r hello
echo '{"jsonrpc":"2.0","id":1,"result":{"version":"1","protocolVersion":1,"capabilities":["pty"]}}'
read -r next; echo broken >&2; exit 9`

const shell = (script: string) => (): ReturnType<typeof spawnStdioTransport> =>
  spawnStdioTransport('/bin/sh', ['-c', script])

test('the path of the core', () => {
  const location = { isPackaged: false, appRoot: '/app', platform: 'linux', arch: 'x64' }
  const env = { VELMARCH_CORE_BIN: '/other' }
  expect(resolveCoreBinary({ ...location, env })).toBe('/other')
  expect(resolveCoreBinary({ ...location, env, isPackaged: true })).toBe('/app/resources/bin/linux-x64/velmarch-core')
  // An empty variable counts as unset, even in development, so the path is built from platform and
  // arch.
  expect(resolveCoreBinary({ ...location, env: { VELMARCH_CORE_BIN: '' }, platform: 'win32' })).toBe(
    '/app/resources/bin/win32-x64/velmarch-core.exe',
  )
})

test('callers share one core, and stopping ends it', async () => {
  const sidecar = new Sidecar({ binPath: CORE_BINARY })
  const [client, same] = await Promise.all([sidecar.client(), sidecar.client()])
  expect(same).toBe(client)
  expect(sidecar.capabilities).toContain('pty')
  const closed = new Promise((resolve) => client.onClose(resolve))
  await sidecar.stop()
  await closed
  await expect(sidecar.client()).rejects.toThrow('sidecar stopped')
})

test('a core that crashes is started again', async () => {
  // The single delay of 1 ms is repeated for each attempt, so the restart comes almost at once.
  const sidecar = new Sidecar({ binPath: '', spawn: shell(SHORT_LIVED), backoffMs: [1] })
  const first = await sidecar.client()
  const crash = new Promise<Error | undefined>((resolve) => sidecar.onCrash(resolve))
  // This request is the second line that the script reads, which makes it write "broken" and exit
  // with 9.
  await expect(first.request('fs.roots', {})).rejects.toMatchObject({ code: 'INTERNAL' })
  expect((await crash)?.message).toBe('velmarch-core exited with exit code 9: broken')
  await expect.poll(() => sidecar.running).toBe(true)
  expect(await sidecar.client()).not.toBe(first)
  await sidecar.stop()
})

test('a missing program makes the callers fail, and a core that never answers does not delay stopping', async () => {
  const missing = new Sidecar({ binPath: '/nowhere/velmarch-core' })
  await expect(missing.client()).rejects.toThrow('ENOENT')
  expect(missing.running).toBe(false)
  await missing.stop()

  const silent = new Sidecar({ binPath: '', spawn: shell('read -r hello; exec cat >/dev/null') })
  const client = silent.client()
  // The promise rejects while stop is still awaited. Without a handler by then, it would count as
  // an unhandled rejection and fail the run.
  client.catch(() => {})
  vi.useFakeTimers()
  const stopped = silent.stop()
  // As long as SHUTDOWN_MS: the timer in stop wins against a shutdown request that still waits for
  // the greeting, and then the client is closed.
  await vi.advanceTimersByTimeAsync(2000)
  vi.useRealTimers()
  await stopped
  await expect(client).rejects.toMatchObject({ code: 'CANCELLED' })
})
