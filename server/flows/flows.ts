import { MINUTE_MS } from '#core-model/expiry'
import { type RefusalCode, refuseClient } from '../refusal.ts'
import { digestOf, matches, newToken } from '../secrets.ts'
import { Tickets } from '../tickets.ts'

const FLOW_MS = 10 * MINUTE_MS

/** The address on which a client on the same machine waits for its browser. Results are sent nowhere else. */
const LOOPBACK_RETURN = /^http:\/\/127\.0\.0\.1:\d{1,5}\/callback$/

interface Flow<Task, Result> {
  task: Task
  redirectUri: string
  bindingHash: Uint8Array<ArrayBuffer>
  done?: { code: Uint8Array<ArrayBuffer>; result: Result }
}

/** The state and code that the browser brought back, and the client's secret, which the browser never saw. */
interface Returned {
  state: string
  code: string
  flowSecret?: string | undefined
}

/**
 * A sign-in that continues in the browser. A client starts it, the browser completes the task on our pages or a
 * provider's, and returns to the client with a code. Only the client that started the flow can exchange the code for
 * the result.
 */
export class Flows<Task, Result> {
  readonly #flows: Tickets<Flow<Task, Result>>
  readonly #refusal: RefusalCode

  constructor(refusal: RefusalCode, now: () => number) {
    this.#flows = new Tickets(FLOW_MS, now)
    this.#refusal = refusal
  }

  start(
    task: Task,
    { redirectUri, clientBindingHash }: { redirectUri: string; clientBindingHash?: string | undefined },
  ): { state: string; expiresAt: number } {
    if (!LOOPBACK_RETURN.test(redirectUri) || clientBindingHash === undefined)
      refuseClient(this.#refusal, 'The browser can only return to the application that sent it')
    const flow = { task, redirectUri, bindingHash: Uint8Array.from(Buffer.from(clientBindingHash, 'base64url')) }
    const { ticket, expiresAt } = this.#flows.issue(flow)
    return { state: ticket, expiresAt }
  }

  isOpen(state: string): boolean {
    return this.#flows.read(state) !== undefined
  }

  /** The task of a flow that the browser has not finished yet. */
  taskOf(state: string): Task | undefined {
    const flow = this.#flows.read(state)
    return flow && !flow.done ? flow.task : undefined
  }

  /** Returns the address to redirect the browser to, with a code for the result. */
  finish(state: string, result: Result): string | undefined {
    const flow = this.#flows.read(state)
    if (!flow || flow.done) return undefined
    const code = newToken()
    flow.done = { code: new Uint8Array(digestOf(code)), result }
    return `${flow.redirectUri}?${new URLSearchParams({ state, code }).toString()}`
  }

  /** Returns the address to redirect the browser to without a result. */
  abandon(state: string): string | undefined {
    const flow = this.#flows.spend(state)
    return flow && `${flow.redirectUri}?${new URLSearchParams({ state }).toString()}`
  }

  exchange({ state, code, flowSecret = '' }: Returned): Result {
    const flow = this.#flows.read(state)
    if (!flow?.done || !matches(code, flow.done.code) || !matches(flowSecret, flow.bindingHash))
      refuseClient(this.#refusal, 'This sign-in has expired, or was started elsewhere')
    this.#flows.spend(state)
    return flow.done.result
  }
}
