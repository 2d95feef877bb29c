/*
 * Asks the core to open SSH connections and answers what the core asks meanwhile. The core's
 * notifications and questions carry a connection id that the caller learns only from the final
 * answer, so each call of `open` registers an attempt, and the handlers look up which session is
 * meant. The handlers are set once, in the constructor, and serve all attempts. Accepted host keys
 * stay in memory and are shared by all sessions of the connector.
 */
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/prompts'
import type { CoreClient } from '#rpc/client'
import { RpcError } from '#rpc/errors'
import type { ConnectSpec } from '#rpc/types'

interface QuickAddress {
  username: string
  address: string
  port: number
  jump?: { username: string; address: string; port: number }[] | undefined
}

export interface Prompts {
  request<K extends PromptKind>(kind: K, payload: PromptPayload<K>): Promise<PromptResponse<K>>
  cancelFor(progressId: string): void
}

interface Attempt {
  sessionId: string
  labels: string[]
  connId?: string
  onAuthenticating: () => void
}

export function connectSpecOf(quick: QuickAddress): ConnectSpec {
  // Jump hosts come first and the target last: the target ann@db behind the jump host gw with an
  // empty username gives the labels "gw" and "ann@db". `#attemptOf` compares them with the label
  // that the core sends.
  const hops = [...(quick.jump ?? []), quick].map(({ username, address, port }) => ({
    label: username === '' ? address : `${username}@${address}`,
    endpoint: { host: address, port },
    auth: { username, useSystemAgent: true, allowPrompt: true },
  }))
  return { hops, connectTimeoutMs: 20_000, keepalive: { intervalSec: 30, countMax: 3 }, verbose: true }
}

/** Opens SSH connections on the core and puts its questions to the person whose session asks. */
export class Connector {
  readonly #core: CoreClient
  readonly #prompts: Prompts
  readonly #attempts = new Set<Attempt>()
  /** Host keys accepted since the start, by address and port. */
  readonly #accepted = new Map<string, { publicKey: string; fingerprintSha256: string }>()

  constructor(core: CoreClient, prompts: Prompts) {
    this.#core = core
    this.#prompts = prompts
    core.onNotification('conn.state', ({ connId, state, label }) => {
      // The lookup runs for every state, because it also binds the connection id to the attempt,
      // and `open` needs that id after an abort.
      const attempt = this.#attemptOf(connId, label)
      if (attempt && state === 'authenticating') attempt.onAuthenticating()
    })
    core.setReverseHandler('hostkey.verify', async (key) => {
      const place = `${key.host}:${key.port}`
      const known = this.#accepted.get(place)
      // The same key at the same place needs no question. A different one is asked about as
      // changed, and a refusal keeps the earlier entry.
      if (known?.publicKey === key.publicKey) return { accept: true }
      const progressId = this.#attemptOf(key.connId, key.label)?.sessionId
      if (!progressId) return { accept: false }
      const question = { ...key, canReplace: false, progressId }
      const { accept } = known
        ? await this.#prompts.request('hostkey-changed', { ...question, oldFingerprintSha256: known.fingerprintSha256 })
        : await this.#prompts.request('hostkey-new', question)
      if (accept) this.#accepted.set(place, key)
      return { accept }
    })
    core.setReverseHandler('auth.prompt', async (question) => {
      const progressId = this.#attemptOf(question.connId, question.label)?.sessionId
      if (!progressId) return { cancel: true }
      const answer = await this.#prompts.request('auth', { ...question, canSave: false, progressId })
      return 'answers' in answer ? { answers: answer.answers } : { cancel: true }
    })
  }

  async open(sessionId: string, spec: ConnectSpec, signal: AbortSignal, onAuthenticating: () => void): Promise<string> {
    const attempt: Attempt = { sessionId, labels: spec.hops.map((hop) => hop.label), onAuthenticating }
    this.#attempts.add(attempt)
    try {
      return (await this.#core.request('conn.open', spec, { signal })).connId
    } catch (error) {
      // An aborted request gives no answer, so the id is known only if a notification or question
      // has bound it to this attempt.
      if (signal.aborted && attempt.connId) await this.close(attempt.connId)
      throw error
    } finally {
      this.#attempts.delete(attempt)
      this.#prompts.cancelFor(sessionId)
    }
  }

  async close(connId: string): Promise<void> {
    try {
      await this.#core.request('conn.close', { connId, force: true })
    } catch (error) {
      // Gone already, or the core with it: there is nothing left to close.
      if (!(error instanceof RpcError)) throw error
    }
  }

  /** The first word of a new connection comes before the answer that names it: bind it to the attempt that waits. */
  #attemptOf(connId: string, label: string | undefined): Attempt | undefined {
    const attempts = [...this.#attempts]
    const bound = attempts.find((attempt) => attempt.connId === connId)
    if (bound) return bound
    // If one attempt waits, it is taken whatever the label. Among several, the oldest with that
    // label is taken; without a label none is, and the question is refused or cancelled.
    const waiting = attempts.filter((attempt) => !attempt.connId)
    const found =
      waiting.length === 1
        ? waiting[0]
        : waiting.find((attempt) => label !== undefined && attempt.labels.includes(label))
    if (found) found.connId = connId
    return found
  }
}
