/*
 * Checks the bridge script from a page's side: a fresh VM context evaluates its text and calls the
 * result with a mocked port, so the tests see what a page gets and what reaches the port. Messages
 * to the page are played by calling the handler that the script registered with the port.
 */
import { createContext, runInContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { VELMARCH_BRIDGE_KEYS, bridgeScript } from './bridge.ts'

interface Bridge {
  invoke(channel: unknown, input?: unknown): Promise<unknown>
  send(channel: unknown, payload?: unknown): void
  on(event: unknown, listener: unknown): () => void
}

/** The script runs as the page runs it: from its text, with nothing of this module in reach. */
function page() {
  const port = { platform: 'linux', invoke: vi.fn(), send: vi.fn(), on: vi.fn(), pathForFile: () => '' }
  const channels = { invoke: ['session.open'], send: ['session.ack'], event: ['session.data'] }
  const context = createContext({ console: { error: vi.fn() } })
  ;(runInContext(bridgeScript(channels), context) as (port: unknown) => void)(port)
  const { velmarch } = context as unknown as { velmarch: Bridge }
  // The script calls `port.on` once, while it installs itself; the second argument is the function
  // that passes an event on to the page's listeners.
  return { port, velmarch, deliver: port.on.mock.calls[0]![1] as (name: unknown, payload?: unknown) => void }
}

test('a page gets five members and can use only listed channels', async () => {
  const { port, velmarch } = page()
  expect(Object.keys(velmarch).toSorted()).toEqual([...VELMARCH_BRIDGE_KEYS].toSorted())
  // Every plain object inherits `toString`, so this name would pass a careless lookup. An unknown
  // channel resolves to an error value here, whereas `send` and `on` throw.
  expect(await velmarch.invoke('toString')).toEqual({
    ok: false,
    error: { code: 'UNKNOWN_CHANNEL', message: 'Unknown IPC channel: toString' },
  })
  expect(() => velmarch.send('session.open')).toThrow('Unknown IPC channel: session.open')
  expect(() => velmarch.on('session.ack', () => {})).toThrow('Unknown IPC event: session.ack')
  expect(() => velmarch.on('session.data', 'text')).toThrow('callback must be a function')
  expect(port.invoke).not.toHaveBeenCalled()
  expect(port.send).not.toHaveBeenCalled()
})

test('a listener that throws or unsubscribes does not affect the others', () => {
  const { velmarch, deliver } = page()
  const heard: string[] = []
  const leave = velmarch.on('session.data', () => {
    leave()
    throw new Error('no')
  })
  velmarch.on('session.data', (payload: string) => heard.push(payload))
  deliver('session.data', 'one')
  deliver('session.data', 'two')
  // No set of listeners exists under this name, so nothing is called.
  deliver('constructor', 'three')
  expect(heard).toEqual(['one', 'two'])
})
