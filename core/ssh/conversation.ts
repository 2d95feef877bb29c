import { stripControlChars } from '#core-model/text/unsafe-text'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { HopSpec, LogLevel } from '#rpc/types'
import type { TimeLimit } from '../time-limit.ts'
import { wordsOf } from '../connect-errors.ts'
import type { HostKey } from './hop.ts'
import type { Question } from './login.ts'
import { md5Fingerprint, sha256Fingerprint } from './public-key.ts'

type Progress = Params<'conn.progress'>

/** An ordinary login takes fifty, but a server may go on for ever. */
const MOST_MESSAGES = 500
/** Twice as long as the longest list of algorithms. */
const LONGEST_MESSAGE = 4000

interface Subject {
  connId: string
  hop: number
  spec: HopSpec
  via: Progress['via']
  isVerbose: boolean | undefined
}

/** All messages between the core and the application while one hop is opened. */
export class Conversation {
  readonly #app: JsonRpcPeer
  readonly #subject: Subject
  /** Paused while a person is asked, and over once the host key is accepted. */
  readonly #limit: TimeLimit
  readonly signal: AbortSignal
  /** The number of logged lines and of the server's words. */
  #messages = 0

  constructor(app: JsonRpcPeer, subject: Subject, limit: TimeLimit, signal: AbortSignal) {
    this.#app = app
    this.#subject = subject
    this.#limit = limit
    this.signal = signal
  }

  progress(step: Progress['step'], details?: Pick<Progress, 'method' | 'keyRef'>): void {
    const { connId, hop, via, spec } = this.#subject
    this.#app.notify('conn.progress', { connId, ts: Date.now(), hop, label: spec.label, step, via, ...details })
  }

  log(level: LogLevel, msg: string): void {
    const { connId, isVerbose } = this.#subject
    if (!isVerbose || this.#messages++ >= MOST_MESSAGES) return
    this.#app.notify('conn.log', { connId, ts: Date.now(), level, msg: shownText(msg.slice(0, LONGEST_MESSAGE)) })
  }

  said(text: string): void {
    const { connId, hop } = this.#subject
    const words = this.#messages++ < MOST_MESSAGES ? wordsOf(text) : undefined
    if (words) this.#app.notify('conn.said', { connId, hop, text: words })
  }

  async verifyHostKey({ keyType, publicKey, cert }: HostKey): Promise<Result<'hostkey.verify'>> {
    const { connId, hop, spec } = this.#subject
    const { label, endpoint, hostKeyAlias } = spec
    const fingerprintSha256 = sha256Fingerprint(publicKey)
    this.progress('hostkey')
    this.log('info', `Host key of ${label}: ${keyType} ${fingerprintSha256}`)
    const question: Params<'hostkey.verify'> = {
      connId,
      hop,
      label,
      ...endpoint,
      // The notation of known_hosts.
      alias: hostKeyAlias ?? (endpoint.port === 22 ? endpoint.host : `[${endpoint.host}]:${endpoint.port}`),
      keyType,
      publicKey: publicKey.toString('base64'),
      fingerprintSha256,
      fingerprintMd5: md5Fingerprint(publicKey),
      ...(cert && { cert }),
    }
    const answer = await this.#ask('hostkey.verify', question)
    if (!answer.accept) return answer
    this.#limit.end()
    this.progress('hostkey-ok')
    this.#app.notify('conn.state', { connId, state: 'authenticating', hop, label })
    return answer
  }

  async ask({ name = '', instruction = '', prompts, ...round }: Question): Promise<string[]> {
    const { connId, hop, spec } = this.#subject
    const question = {
      connId,
      hop,
      label: spec.label,
      username: spec.auth.username,
      name: shownText(name),
      instruction: shownText(instruction),
      prompts: prompts.map(({ prompt, echo }) => ({ prompt: shownText(prompt), echo })),
      ...round,
    }
    const answer = await this.#ask('auth.prompt', question).catch(cancelled)
    return 'cancel' in answer ? cancelled() : answer.answers
  }

  async askPassphrase(keyRef: string, attempt: number): Promise<string> {
    const { connId, hop } = this.#subject
    const answer = await this.#ask('auth.passphrase', { connId, hop, keyRef, attempt }).catch(cancelled)
    return 'cancel' in answer ? cancelled() : answer.passphrase
  }

  async askPin(): Promise<string> {
    const [pin = ''] = await this.ask({ kind: 'security-key-pin', prompts: [{ prompt: 'PIN:', echo: false }] })
    return pin
  }

  /** Reports that a security key needs a touch, and waits for the work. */
  untilTouched<Value>(keyRef: string, work: Promise<Value>): Promise<Value> {
    const { connId, hop } = this.#subject
    this.#app.notify('auth.touch', { connId, hop, keyRef })
    return this.#limit.whileAsking(work)
  }

  #ask<Method extends 'hostkey.verify' | 'auth.prompt' | 'auth.passphrase'>(method: Method, question: Params<Method>) {
    return this.#limit.whileAsking(this.#app.request(method, question, { signal: this.signal }))
  }
}

/** A server could otherwise make its words read as others. */
function shownText(text: string): string {
  return stripControlChars(text, { keepTabs: true, keepNewlines: true })
}

/** Also used if the application could not show the question, since nobody will answer it. */
function cancelled(failure?: unknown): never {
  throw new RpcError('AUTH_CANCELLED', failure instanceof Error ? failure.message : 'The login was cancelled')
}
