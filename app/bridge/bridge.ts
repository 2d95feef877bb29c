/** The page's end of the message channel below. */
interface Port {
  readonly platform: string
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: unknown[]) => void): void
  readonly pathForFile: (file: unknown) => string
}
interface Channels {
  invoke: readonly string[]
  send: readonly string[]
  event: readonly string[]
}
type Listener = (payload: unknown) => void

/** The members of the global object `velmarch` that a page gets, and nothing else. */
export const VELMARCH_BRIDGE_KEYS = ['invoke', 'send', 'on', 'platform', 'pathForFile'] as const

/** Source of the script that runs before a window's page. */
export function bridgeScript(channels: Channels): string {
  return `(port) => (${String(installBridge)})(port, ${JSON.stringify(channels)})`
}

/** Runs in the page, as text: it uses nothing from outside itself. */
function installBridge(port: Port, channels: Channels): void {
  const invokes = new Set<unknown>(channels.invoke)
  const sends = new Set<unknown>(channels.send)
  const listeners = new Map<unknown, Set<Listener>>(channels.event.map((name) => [name, new Set()]))

  port.on('velmarch:event', (name, payload) => {
    // A copy, so that a listener may remove itself or another one.
    for (const listener of Array.from(listeners.get(name) ?? [])) {
      try {
        listener(payload)
      } catch (error) {
        console.error(`velmarch: listener for ${String(name)} threw`, error)
      }
    }
  })

  const velmarch = {
    invoke(channel: unknown, input?: unknown): Promise<unknown> {
      // Left out, because JSON would turn undefined into null, which no request accepts.
      const inputs = input === undefined ? [] : [input]
      if (invokes.has(channel)) return port.invoke('velmarch:invoke', channel, ...inputs)
      const message = `Unknown IPC channel: ${String(channel)}`
      return Promise.resolve({ ok: false, error: { code: 'UNKNOWN_CHANNEL', message } })
    },
    send(channel: unknown, payload?: unknown): void {
      if (!sends.has(channel)) throw new Error(`Unknown IPC channel: ${String(channel)}`)
      port.send('velmarch:send', channel, payload)
    },
    on(name: unknown, listener: Listener): () => void {
      const set = listeners.get(name)
      if (!set) throw new Error(`Unknown IPC event: ${String(name)}`)
      if (typeof listener !== 'function') throw new TypeError('callback must be a function')
      set.add(listener)
      return () => set.delete(listener)
    },
    platform: port.platform,
    pathForFile: port.pathForFile,
  }
  Object.defineProperty(globalThis, 'velmarch', { value: Object.freeze(velmarch) })
}
