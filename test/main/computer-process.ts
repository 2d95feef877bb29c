/*
 * Forks the program into a child process and turns method calls on a proxy into numbered messages
 * to it. An answer carries the number of its call, which finds the promise that waits for it in
 * `waiting`. When the child exits, the calls still waiting are rejected, so a test that kills a
 * computer in the middle of a call gets an error and does not hang.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { ComputerCalls } from './computer-program.ts'

const PROGRAM = join(import.meta.dirname, 'computer-program.ts')

export interface ComputerProcess {
  /** All calls fail once the process was killed. */
  app: ComputerCalls
  isAlive: () => boolean
  kill: () => Promise<void>
}

/** Starts the application in a process of its own, with the data of its previous run. */
export async function startComputer(dir: string, name: string): Promise<ComputerProcess> {
  const child = fork(PROGRAM, [dir, name], { serialization: 'advanced' })
  const ended = once(child, 'exit')
  // If the child exits first, `first` is its exit code or null, so the check below fails instead
  // of waiting forever for a message.
  const [first] = await Promise.race([once(child, 'message'), ended])
  if (first !== 'started') throw new Error(`${name} did not start`)

  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  let calls = 0
  let isAlive = true
  child.once('exit', () => {
    isAlive = false
    for (const { reject } of waiting.values()) reject(new Error(`${name} was killed`))
  })
  child.on('message', ({ id, value, error }: { id: number; value?: unknown; error?: string }) => {
    const { resolve, reject } = waiting.get(id)!
    waiting.delete(id)
    if (error === undefined) resolve(value)
    else reject(new Error(error))
  })
  async function call(method: string, input: unknown[]): Promise<unknown> {
    if (!isAlive) throw new Error(`${name} was killed`)
    const answer = Promise.withResolvers<unknown>()
    waiting.set(++calls, answer)
    child.send({ id: calls, name: method, input })
    return answer.promise
  }
  return {
    app: new Proxy({} as ComputerCalls, {
      // Any property becomes a method, even `then`, so awaiting the proxy itself would send a
      // call. It is therefore handed out inside an object.
      get:
        (_, method: string) =>
        (...input: unknown[]) =>
          call(method, input),
    }),
    isAlive: () => isAlive,
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
  }
}
