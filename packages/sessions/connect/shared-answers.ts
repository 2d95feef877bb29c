import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'

const logger = createLogger('session-services:connections')

/**
 * Hosts that are opened together may share a jump host or a key. Each connect asks in its own place, and what is answered
 * in one of them counts for all.
 */
export class SharedAnswers<Given> {
  readonly #given = new Emitter<[subject: string, answer: Given]>(logger.warn, 'answer listener failed')

  /** Answers all open questions about the subject. */
  give(subject: string, answer: Given): void {
    this.#given.emit(subject, answer)
  }

  /** `ask` withdraws its question with the signal. */
  async ask<Answer>(
    subject: string | undefined,
    ask: (signal: AbortSignal) => Promise<Answer>,
    answerOf: (given: Given) => Answer,
  ): Promise<Answer> {
    const own = new AbortController()
    const given = Promise.withResolvers<Answer>()
    const stop = this.#given.on((other, answer) => other === subject && given.resolve(answerOf(answer)))
    try {
      return await Promise.race([ask(own.signal), given.promise])
    } finally {
      stop()
      own.abort()
    }
  }
}
