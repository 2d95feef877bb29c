import type { VelmarchError } from '#core-model/errors'
import { type LoopbackRedirect, startLoopbackRedirect } from './loopback.ts'

/** How long a window waits for the browser if it does not say. */
const DEFAULT_WAIT_MS = 300_000
const MIN_WAIT_MS = 1000
/** The server chooses the time, and Node.js turns a timeout of more than 24 days into 1 ms. */
const MAX_FLOW_MS = 24 * 3_600_000

export interface BrowserFlow {
  /** The server's id of the flow. */
  state: string
  /** The page that the browser shows. */
  page: string
  expiresAt: number
  /** Proves to the server that the flow is finished by whoever started it. */
  flowSecret: string
}

/** How long to wait: at most until the flow expires, but always at least `MIN_WAIT_MS`. */
export function waitTime({ expiresAt }: Pick<BrowserFlow, 'expiresAt'>, timeoutMs = DEFAULT_WAIT_MS): number {
  return Math.min(timeoutMs, Math.max(MIN_WAIT_MS, expiresAt - Date.now()))
}

/** Pending sign-ins in the system's browser. */
export class BrowserFlows<Flow extends BrowserFlow> {
  readonly #unknown: () => VelmarchError
  readonly #flows = new Map<string, { flow: Flow; listener: LoopbackRedirect; expiry: NodeJS.Timeout }>()

  /** `unknown` makes the error for a state that belongs to no flow, or no longer does. */
  constructor(unknown: () => VelmarchError) {
    this.#unknown = unknown
  }

  /** `begin` asks the server for the page, and `show` opens the address that leads to it. */
  async start(
    begin: (redirectUri: string) => Promise<Flow>,
    show: (address: string, flow: Flow) => unknown,
  ): Promise<Flow & { redirectUri: string; address: string }> {
    const listener = await startLoopbackRedirect()
    const { redirectUri } = listener
    try {
      const flow = await begin(redirectUri)
      const { state, expiresAt } = flow
      const address = listener.expect(flow)
      await show(address, flow)
      this.cancel(state)
      const lifetime = Math.min(Math.max(0, expiresAt - Date.now()), MAX_FLOW_MS)
      const expiry = setTimeout(() => this.cancel(state), lifetime).unref()
      this.#flows.set(state, { flow, listener, expiry })
      return { ...flow, redirectUri, address }
    } catch (error) {
      listener.close()
      throw error
    }
  }

  get(state: string): Flow | undefined {
    return this.#flows.get(state)?.flow
  }

  /** Waits for the browser's return, and exchanges its code. The flow ends either way. */
  async finish<Result>(
    state: string,
    timeoutMs: number | undefined,
    exchange: (flow: Flow, result: { state: string; code: string; flowSecret: string }) => Promise<Result>,
  ): Promise<Result> {
    const found = this.#flows.get(state)
    if (!found) throw this.#unknown()
    const { flow, listener, expiry } = found
    clearTimeout(expiry)
    try {
      const code = await listener.waitForCode(waitTime(flow, timeoutMs))
      return await exchange(flow, { state, code, flowSecret: flow.flowSecret })
    } finally {
      this.cancel(state)
    }
  }

  cancel(state: string): void {
    const found = this.#flows.get(state)
    if (!found) return
    this.#flows.delete(state)
    clearTimeout(found.expiry)
    found.listener.cancel(this.#unknown())
    found.listener.close()
  }

  close(): void {
    for (const state of this.#flows.keys()) this.cancel(state)
  }
}
