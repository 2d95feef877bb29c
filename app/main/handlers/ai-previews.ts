import { createHash, randomUUID } from 'node:crypto'
import { elapsedMs } from '#services/device/clock'

const MAX_AGE_MS = 600_000
const MAX_KEPT = 32

interface Question {
  prompt: string
  selectedText?: string | undefined
}

/** Requests that were redacted and shown to the person. Each nonce allows exactly that request, once. */
export class AiPreviews {
  /** Oldest first. */
  readonly #kept = new Map<string, { digest: string; at: number }>()
  readonly #now: () => number

  constructor(now = elapsedMs) {
    this.#now = now
  }

  keep(question: Question): string {
    const at = this.#now()
    for (const [nonce, preview] of this.#kept)
      if (at - preview.at > MAX_AGE_MS || this.#kept.size >= MAX_KEPT) this.#kept.delete(nonce)
    const nonce = randomUUID()
    this.#kept.set(nonce, { digest: digestOf(question), at })
    return nonce
  }

  /** Whether the request may be sent. The nonce is used up either way. */
  take(nonce: string, question: Question): boolean {
    const preview = this.#kept.get(nonce)
    this.#kept.delete(nonce)
    return preview !== undefined && this.#now() - preview.at <= MAX_AGE_MS && preview.digest === digestOf(question)
  }
}

const digestOf = ({ prompt, selectedText }: Question): string =>
  createHash('sha256')
    .update(JSON.stringify([prompt, selectedText ?? null]))
    .digest('hex')
