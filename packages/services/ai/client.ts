import type { AiCompleteBody } from '#contract/api/session'
import type { AiTestView } from '#contract/ipc/views/ai'
import { aiApiRoot, aiProviderProblem, type AiProviderProblem, aiReachHint } from '#core-model/ai/ai-endpoint'
import { type AiRequestTexts, clampRedacted, redactAiRequest, type RedactedText } from '#core-model/ai/ai-redaction'
import { aiSecretMatcher, type SecretMatcher } from '#core-model/ai/secrets'
import { isVelmarchError, VelmarchError } from '#core-model/errors'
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
    if (problem) throw new VelmarchError('AI_NOT_CONFIGURED', PROBLEMS[problem])
    const matcher = await this.#matcher()
    const { prompt, selectedText } = redactQuestion(question, matcher)
    if (previewed && (previewed.prompt !== prompt.text || previewed.selectedText !== selectedText?.text))
      throw new VelmarchError(
        'AI_PREVIEW_STALE',
        'What would be sent changed after the preview (a saved secret changed). Nothing was sent: look at the preview again.',
      )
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
    if (!server)
      throw new VelmarchError(
        'AI_NOT_CONFIGURED',
        'The AI provider is the Velmarch server that you log in to, and you are not logged in. Log in, or choose another provider in Settings › AI.',
      )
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
      const texts = [`Could not reach ${url}: ${error.message}`, ...(hint ? [REACH_HINTS[hint]] : [])]
      throw new VelmarchError('AI_UNREACHABLE', texts.join('\n'))
    })
    if (status < 200 || status >= 300) {
      const reason = clean(providerMessage(json))
      const text = `The AI provider refused the request (HTTP ${status})${reason ? `: ${reason}` : '.'}`
      throw new VelmarchError('AI_REQUEST_FAILED', text, { status })
    }
    const answer = form.read(json)
    if (answer) return answer
    throw new VelmarchError(
      'AI_BAD_RESPONSE',
      `Something answered at ${url}, but not like this kind of AI provider. Check the base URL and the provider type.`,
    )
  }
}

const PROBLEMS: Readonly<Record<AiProviderProblem, string>> = {
  'missing-url': 'The AI provider has no address yet. Enter it in Settings › AI.',
  'invalid-url': 'The address of the AI provider is not valid. Correct it in Settings › AI.',
  'insecure-url':
    'The address of the AI provider must begin with https://, unless it is on this computer or a private network.',
  'credentials-in-url': 'The address of the AI provider holds a user name or a password. Take it out in Settings › AI.',
  model: 'No model has been chosen yet. Choose one in Settings › AI.',
}

const REACH_HINTS = {
  loopback: 'Nothing on this computer accepted the connection. Check that the model server is started, and its port.',
  'wsl-loopback':
    'Velmarch runs inside WSL, where localhost does not reach a server on Windows unless mirrored networking is on.',
}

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
  if (kind !== 'ask' && isCutOff)
    throw new VelmarchError(
      'AI_TRUNCATED',
      `The answer was cut off before the model finished, so the ${kind} is not complete. Ask for something shorter.`,
    )
  const { text, name } = kind === 'ask' ? { text: said } : scriptOf(said)
  if (text === '') throw new VelmarchError('AI_EMPTY_RESPONSE', 'The model gave an empty answer. Try again.')
  if (kind === 'ask') return { text, destructive: { level: null, reason: null }, ...(isCutOff && { truncated: true }) }
  return { text, destructive: detectDestructive(text), ...(kind === 'snippet' && name && { name }) }
}
