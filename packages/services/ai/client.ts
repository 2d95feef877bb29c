import { errorWithText } from '#core-model/error-text'
import type { AiCompleteBody } from '#contract/api/session'
import type { AiTestView } from '#contract/ipc/views/ai'
import { aiApiRoot, aiProviderProblem, type AiProviderProblem, aiReachHint } from '#core-model/ai/ai-endpoint'
import { type AiRequestTexts, clampRedacted, redactAiRequest, type RedactedText } from '#core-model/ai/ai-redaction'
import { aiSecretMatcher, type SecretMatcher } from '#core-model/ai/secrets'
import { isVelmarchError } from '#core-model/errors'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { type DestructiveResult, detectDestructive } from '#core-model/snippets/destructive'
import { cutText } from '#core-model/text/cut-text'
import { stripControlChars } from '#core-model/text/unsafe-text'
import { yieldIfOverdue } from '#store/time-slice'
import { scriptOf, withoutThoughts } from './answer.ts'
import { testConnection } from './connection-test.ts'
import { askProvider, isRefusal, withinLimits } from './http.ts'
import { AI_INSTRUCTIONS, type AiRequestKind, SELECTED_LABEL } from '#core-model/ai/instructions'
import { type AiAnswer, providerMessage, WIRE_FORMS } from './providers.ts'

/** The limit for selected text, in characters and also in bytes. */
const MAX_SELECTION = 8192
const MAX_FOREIGN_MESSAGE = 300
/** A large model on a small machine is slow. */
const COMPLETION_MS = 120_000
const TEST_MS = 15_000

export interface AiClientConfig extends AiProviderConfig {
  /** The secrets that must not leave this device. */
  secrets: () => Promise<readonly string[]>
  /**
   * Set while an account is signed in. The account server adds its own instructions, and takes the selection as
   * context.
   */
  server?: ((request: AiCompleteBody) => Promise<{ text: string; truncated?: boolean | undefined }>) | undefined
  wsl?: boolean
  /** Overrides the default timeouts. */
  timeoutMs?: number
}

export interface AiQuestion {
  userPrompt: string
  selectedText?: string | undefined
}

export interface AiCompletion extends AiQuestion {
  kind: AiRequestKind
  signal?: AbortSignal
  /** The texts that the person saw in the preview. The request is refused if they have changed. */
  previewed?: AiRequestTexts<string> | undefined
}

export interface AiResult {
  text: string
  destructive: DestructiveResult
  /** Only for explanations: an incomplete command is an error. */
  truncated?: true
  /** Only for snippets. */
  name?: string
}

/** A client for one provider, with the configuration at the time of one request. */
export class AiClient {
  readonly #fetch: typeof fetch
  readonly #config: AiClientConfig

  constructor(http: typeof fetch, config: AiClientConfig) {
    this.#fetch = http
    this.#config = config
  }

  /** Returns what would be sent, without secrets. Sends nothing. */
  async outgoing(question: AiQuestion): Promise<AiRequestTexts<RedactedText> & { hidden: number }> {
    const texts = redactQuestion(question, await this.#matcher())
    return { ...texts, hidden: texts.prompt.spans.length + (texts.selectedText?.spans.length ?? 0) }
  }

  async complete({ kind, signal, previewed, ...question }: AiCompletion): Promise<AiResult> {
    const problem = aiProviderProblem(this.#config)
    if (problem) throw errorWithText(PROBLEMS[problem])
    const matcher = await this.#matcher()
    const { prompt, selectedText } = redactQuestion(question, matcher)
    if (previewed && (previewed.prompt !== prompt.text || previewed.selectedText !== selectedText?.text))
      throw errorWithText('AI_PREVIEW_STALE')
    const request = { kind, prompt: prompt.text, ...(selectedText && { context: selectedText.text }) }
    const answer =
      this.#config.kind === 'server'
        ? await this.#askServer(request, signal)
        : await this.#askProvider(this.#config.kind, request, matcher, signal)
    return resultOf(kind, answer)
  }

  /** Never rejects. */
  testConnection(): Promise<AiTestView> {
    const { apiKey, wsl = false, timeoutMs = TEST_MS } = this.#config
    // The test sends no personal data, so only the API key has to be removed from errors.
    const clean = foreignText(aiSecretMatcher([apiKey]))
    return testConnection(this.#fetch, this.#config, { clean, wsl, timeoutMs })
  }

  async #matcher(): Promise<SecretMatcher> {
    const secrets = await this.#config.secrets()
    // Each of these steps takes a moment if there are thousands of records, so others may run in between.
    await yieldIfOverdue()
    const matcher = aiSecretMatcher([...secrets, this.#config.apiKey])
    await yieldIfOverdue()
    return matcher
  }

  async #askServer(request: AiCompleteBody, signal: AbortSignal | undefined): Promise<AiAnswer> {
    const { server, timeoutMs = COMPLETION_MS } = this.#config
    if (!server) throw errorWithText('AI_NOT_CONFIGURED_server')
    const { text, truncated = false } = await withinLimits(server(request), { signal, timeoutMs })
    return { text, isCutOff: truncated }
  }

  async #askProvider(
    kind: keyof typeof WIRE_FORMS,
    request: AiCompleteBody,
    matcher: SecretMatcher,
    signal: AbortSignal | undefined,
  ): Promise<AiAnswer> {
    const { baseUrl, model, apiKey, wsl = false, timeoutMs = COMPLETION_MS } = this.#config
    const form = WIRE_FORMS[kind]
    const url = aiApiRoot(baseUrl) + form.completionPath
    const clean = foreignText(matcher)
    const message = [request.prompt, ...(request.context === undefined ? [] : [SELECTED_LABEL, request.context])]
    const { status, json } = await askProvider(this.#fetch, url, {
      headers: form.headers(apiKey),
      body: form.body(model.trim(), AI_INSTRUCTIONS[request.kind], message.join('\n')),
      signal,
      timeoutMs,
      clean,
    }).catch((error: unknown) => {
      if (!isVelmarchError(error, 'AI_UNREACHABLE')) throw error
      const hint = isRefusal(error) && aiReachHint(baseUrl, { wsl })
      throw errorWithText(hint ? REACH_HINTS[hint] : 'AI_UNREACHABLE_at', { url, reason: error.message })
    })
    if (status < 200 || status >= 300) {
      const said = clean(providerMessage(json))
      throw said
        ? errorWithText('AI_REQUEST_FAILED_said', { status, said })
        : errorWithText('AI_REQUEST_FAILED', { status })
    }
    const answer = form.read(json)
    if (answer) return answer
    throw errorWithText('AI_BAD_RESPONSE_other', { url })
  }
}

const PROBLEMS = {
  'missing-url': 'AI_NOT_CONFIGURED_url',
  'invalid-url': 'AI_NOT_CONFIGURED_invalid',
  'insecure-url': 'AI_NOT_CONFIGURED_insecure',
  'credentials-in-url': 'AI_NOT_CONFIGURED_credentials',
  model: 'AI_NOT_CONFIGURED_model',
} as const satisfies Record<AiProviderProblem, string>

const REACH_HINTS = { loopback: 'AI_UNREACHABLE_loopback', 'wsl-loopback': 'AI_UNREACHABLE_wsl' } as const

function redactQuestion({ userPrompt, selectedText }: AiQuestion, matcher: SecretMatcher) {
  const question = { prompt: userPrompt, ...(selectedText !== undefined && { selectedText }) }
  const { prompt, selectedText: selection } = redactAiRequest(question, matcher, MAX_SELECTION)
  return { prompt, ...(selection && { selectedText: clampRedacted(selection, MAX_SELECTION) }) }
}

/** Makes a message safe to display: errors of a provider or of `fetch` may quote the API key and the request. */
const foreignText = (matcher: SecretMatcher) => (text: string) => {
  const { prompt } = redactAiRequest({ prompt: stripControlChars(text, { keepNewlines: true }) }, matcher, 0)
  return cutText(prompt.text, MAX_FOREIGN_MESSAGE)
}

function resultOf(kind: AiRequestKind, { text: answer, isCutOff }: AiAnswer): AiResult {
  const said = withoutThoughts(answer)
  if (kind !== 'ask' && isCutOff) throw errorWithText('AI_TRUNCATED')
  const { text, name } = kind === 'ask' ? { text: said } : scriptOf(said)
  if (text === '') throw errorWithText('AI_EMPTY_RESPONSE')
  if (kind === 'ask') return { text, destructive: { level: null, reason: null }, ...(isCutOff && { truncated: true }) }
  return { text, destructive: detectDestructive(text), ...(kind === 'snippet' && name && { name }) }
}
