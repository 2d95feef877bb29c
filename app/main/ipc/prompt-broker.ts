import type { z } from 'zod'
import { Emitter } from '#core-model/emitter'
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import {
  type PromptKind,
  type PromptPayload,
  PromptResponseSchemas,
  type PromptRequestMessage,
  type PromptRespondMessage,
  type PromptResponse,
} from '#core-model/connect/prompts'

export const PROMPT_TIMEOUT_MS = 300_000

const logger = createLogger('prompt-broker')

interface Pending {
  message: PromptRequestMessage
  resolve: (response: unknown) => void
  reject: (error: VelmarchError) => void
  /** Starts the time for the answer anew. */
  wait: () => void
  stopWaiting: () => void
}

/** Lets the main process ask a person a question in a window, and wait for the answer. */
export class PromptBroker {
  readonly #emit: (message: PromptRequestMessage) => void
  readonly #onWithdrawn: (promptId: string) => void
  readonly #isHidden: () => boolean
  readonly #timeoutMs: number
  readonly #asked = new Emitter<[PromptRequestMessage]>(logger.warn, 'prompt listener threw')
  readonly #ended = new Emitter<[promptId: string]>(logger.warn, 'prompt listener threw')
  readonly #pending = new Map<string, Pending>()

  constructor(
    emit: (message: PromptRequestMessage) => void,
    onWithdrawn: (promptId: string) => void,
    isHidden: () => boolean,
    timeoutMs = PROMPT_TIMEOUT_MS,
  ) {
    this.#emit = emit
    this.#onWithdrawn = onWithdrawn
    this.#isHidden = isHidden
    this.#timeoutMs = timeoutMs
  }

  /** The signal withdraws the question. */
  request<K extends PromptKind>(kind: K, payload: PromptPayload<K>, signal?: AbortSignal): Promise<PromptResponse<K>> {
    const promptId = newId()
    const message = { promptId, kind, payload } as PromptRequestMessage
    return new Promise((resolve, reject) => {
      let timer: NodeJS.Timeout | undefined
      const giveUp = () => {
        // Nobody could see the question. Its time starts when it is sent again. Nothing waits for the answer to a notice.
        if (!this.#isHidden() && kind !== 'notice')
          this.#withdraw(promptId, 'PROMPT_TIMEOUT', `No answer to the ${kind} prompt`, { kind })
      }
      const wait = () => {
        clearTimeout(timer)
        timer = setTimeout(giveUp, this.#timeoutMs)
      }
      wait()
      const cancel = () => this.#withdraw(promptId, 'PROMPT_CANCELLED', 'cancelled')
      const stopWaiting = () => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancel)
      }
      signal?.addEventListener('abort', cancel)
      this.#pending.set(promptId, { message, resolve: resolve as Pending['resolve'], reject, wait, stopWaiting })
      if (signal?.aborted) cancel()
      else {
        this.#asked.emit(message)
        this.#emit(message)
      }
    })
  }

  /** Called once for each question, before a window shows it. */
  onAsked(listener: (message: PromptRequestMessage) => void): () => void {
    return this.#asked.on(listener)
  }

  /** Called when a question has been answered or withdrawn. */
  onEnded(listener: (promptId: string) => void): () => void {
    return this.#ended.on(listener)
  }

  /** The first valid answer settles the question, whichever window it comes from. */
  respond({ promptId, kind, response }: PromptRespondMessage): boolean {
    const pending = this.#pending.get(promptId)
    if (!pending) return false
    if (pending.message.kind !== kind) {
      logger.warn('prompt answered with the wrong kind', { expected: pending.message.kind, got: kind })
      return false
    }
    const answer = (PromptResponseSchemas[kind] as z.ZodType).safeParse(response)
    if (!answer.success) return false
    this.#forget(pending)
    pending.resolve(answer.data)
    return true
  }

  openPrompts(): PromptRequestMessage[] {
    return [...this.#pending.values()].map(({ message }) => message)
  }

  /** Called after an unlock, or when windows open and close: the window for each question is chosen again. */
  resendPending(): void {
    for (const { message, wait } of this.#pending.values()) {
      wait()
      this.#emit(message)
    }
  }

  cancelFor(progressId: string): void {
    for (const { promptId, payload } of this.openPrompts())
      if ('progressId' in payload && payload.progressId === progressId)
        this.#withdraw(promptId, 'PROMPT_CANCELLED', 'the connection was cancelled')
  }

  cancelAll(reason = 'cancelled'): void {
    for (const { promptId } of this.openPrompts()) this.#withdraw(promptId, 'PROMPT_CANCELLED', reason)
  }

  #withdraw(promptId: string, code: string, message: string, details?: unknown): void {
    const pending = this.#pending.get(promptId)
    if (!pending) return
    this.#forget(pending)
    pending.reject(VelmarchError.from({ code, message, details }))
  }

  #forget({ message, stopWaiting }: Pending): void {
    stopWaiting()
    this.#pending.delete(message.promptId)
    // Also after an answer, because other windows may show the same question.
    this.#onWithdrawn(message.promptId)
    this.#ended.emit(message.promptId)
  }
}
