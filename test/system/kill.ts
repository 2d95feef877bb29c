import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'

/** How often a test kills its writer. Set VELMARCH_KILLS=100 for a long run. */
export const KILLS = Number(process.env['VELMARCH_KILLS'] ?? 3)

/**
 * Runs the source of a module, whose imports are relative to `folder`, and kills it at a random time within `withinMs`
 * after its first output. It must not end by itself.
 */
export async function killWhileWriting(source: string, folder: string, args: string[], withinMs: number) {
  const writer = spawn(process.execPath, ['--input-type=module', '--eval', source, ...args], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(writer, 'exit')
  await Promise.race([once(writer.stdout, 'data'), ended])
  await sleep(Math.random() * withinMs)
  writer.kill('SIGKILL')
  const [status] = await ended
  if (status !== null) throw new Error(`The writer ended by itself, with status ${status}`)
}
