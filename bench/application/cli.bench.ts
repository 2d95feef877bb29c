// The time of the command line's `whoami`, compared with the start of Node.js alone.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createCliServer } from '#cli/bridge/server'

const ROUNDS = 21
const COMMAND = join(import.meta.dirname, '../../resources/cli/velmarch-cli')

const dir = mkdtempSync(join(tmpdir(), 'velmarch-cli-'))
const times = { createdAt: 0, expiresAt: 1, lastUsedAt: null }
const token = { id: 'id', name: 'bench', scopes: [], folder: null, expired: false, ...times }
const none = async () => null
/**
 * The server runs in this process and answers from memory: `auth` returns the same record for
 * whatever token it gets, and the other handlers return null.
 */
const server = createCliServer({
  dir,
  auth: async () => ({ ok: true, token }),
  handlers: { 'hosts.list': none, 'terminal.open': none, 'snippet.run': none, 'sftp.get': none, 'sftp.put': none },
})
await server.listen()

const env = { ...process.env, VELMARCH_CLI_DIR: dir, VELMARCH_TOKEN: 'vlm_bench' }
/**
 * Times a program from its start until it has exited and its streams are closed. A program that
 * cannot be started rejects through `once`, and one killed by a signal has the status null, so
 * both stop the benchmark.
 */
async function run(program: string, ...args: string[]): Promise<number> {
  const began = performance.now()
  const [status] = await once(spawn(program, args, { env, stdio: 'ignore' }), 'close')
  if (status !== 0) throw new Error(`${program} ended with ${status}`)
  return performance.now() - began
}
/**
 * Expects exactly ROUNDS values: with 21, index 10 is the middle one.
 */
const median = (values: number[]) => values.toSorted((one, other) => one - other)[Math.floor(ROUNDS / 2)]!

const [bare, answers]: [number[], number[]] = [[], []]
// The two programs take turns, so that a change in the machine's load affects both series alike.
for (let round = 0; round < ROUNDS; round++) {
  bare.push(await run('node', '-e', '0'))
  answers.push(await run(COMMAND, 'whoami'))
}
const ratio = (median(answers) / median(bare)).toFixed(2)
console.log(`whoami ${median(answers).toFixed(0)} ms, bare Node ${median(bare).toFixed(0)} ms: ${ratio} (bar 1.5)`)

await server.close()
rmSync(dir, { recursive: true })
