/*
 * Checks against a running core how it ends and which methods it answers. Two tests keep programs
 * busy, through a terminal and a proxy command or in an endless loop, then close the core or cut
 * its pipes and wait for the processes to be gone. The last one sends every listed method with
 * invalid params.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { RpcError } from '#rpc/errors'
import { REQUEST_METHODS } from '#rpc/methods'
import { CORE_BINARY, readStream, startCore } from '../test/core/core.ts'
import { isAlive } from '../test/system/processes.ts'

test('everything that the core started ends with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-program-'))
  const core = await startCore()
  // The shell prints its own process id, and `exec` lets sleep take over that same id, so the
  // number read below stays valid.
  const { sid } = await core.methods['pty.open']({
    cols: 80,
    rows: 24,
    termType: 'xterm',
    shell: '/bin/sh',
    args: ['-c', 'echo "<$$>"; exec sleep 600'],
  })
  const [, shell] = /<(\d+)>/.exec(await readStream(core.stream(sid)).until(/<\d+>/))!

  const file = join(folder, 'pid')
  const auth = { username: 'ann', allowPrompt: false }
  const opening = core.methods['conn.open']({
    hops: [{ label: 'silent', endpoint: { host: 'silent', port: 22 }, auth }],
    proxyCommand: `sh -c 'echo $$ > ${file}; sleep 600 & wait'`,
  })
  // If it rejects during the poll, nothing awaits it yet; without this handler, that would be an
  // unhandled rejection.
  opening.catch(() => {})
  // The redirection creates the file before echo writes into it, so the poll waits for a digit,
  // not just for the file.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toMatch(/\d/)

  core.close()
  await expect(opening).rejects.toMatchObject({ code: 'CANCELLED' })
  const pids = [shell!, readFileSync(file, 'utf8')].map(Number)
  await expect.poll(() => pids.filter(isAlive)).toEqual([])
  rmSync(folder, { recursive: true })
})

test('the core ends with an application that dies during a flood', async () => {
  const core = spawn(CORE_BINARY, { stdio: ['pipe', 'pipe', 'ignore'] })
  onTestFinished(() => void core.kill('SIGKILL'))
  const params = { cols: 80, rows: 24, termType: 'xterm', shell: '/bin/sh', args: ['-c', 'while :; do echo x; done'] }
  core.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'pty.open', params })}\n`)
  await expect.poll(() => core.stdout.readableLength).toBeGreaterThan(10_000)
  // Listening starts before the pipes are cut, so the exit cannot be missed.
  const exit = once(core, 'exit')
  core.stdout.destroy()
  core.stdin.destroy()
  await exit
})

test('every request of the protocol has a handler', async () => {
  const core = await startCore()
  onTestFinished(() => core.close())
  // The params are checked only if the method has a handler, and null is valid for none: nothing is carried out.
  const kindOf = (method: string): Promise<unknown> =>
    core.peer.request(method, null).catch(({ kind }: RpcError) => kind)
  const kinds = await Promise.all(REQUEST_METHODS.map(kindOf))
  expect(REQUEST_METHODS.filter((_, index) => kinds[index] !== 'RPC_INVALID_PARAMS')).toEqual([])
  expect(await kindOf('no.such')).toBe('METHOD_NOT_FOUND')
})
