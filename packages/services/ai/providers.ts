import { z } from 'zod'
import { FIRST_PROBLEM } from '#core-model/foreign-json'
import type { AiProviderConfig } from '#core-model/settings/settings-records'

export interface AiAnswer {
  text: string
  /** Whether the answer ended because of the length limit. */
  isCutOff: boolean
}

/** The request format of a kind of provider. Paths are relative to its base URL. */
interface WireForm {
  headers(apiKey: string | undefined): Record<string, string>
  completionPath: string
  body(model: string, instructions: string, message: string): unknown
  /** Undefined if the response does not have this provider's format. */
  read(answer: unknown): AiAnswer | undefined
  /** The response has the same format for both kinds. */
  modelsPath: string
}

/** Anthropic requires a limit. This is far above any command or script, and allowed by its smallest models. */
const MAX_TOKENS = 4096

const ChatCompletion = z.object({
  choices: z.tuple(
    [z.object({ message: z.object({ content: z.string().nullish() }), finish_reason: z.string().nullish() })],
    z.unknown(),
  ),
})

const Message = z.object({
  content: z.array(z.object({ type: z.string(), text: z.string().optional() })),
  stop_reason: z.string().nullish(),
})

export const WIRE_FORMS: Readonly<Record<Exclude<AiProviderConfig['kind'], 'server'>, WireForm>> = {
  openai: {
    headers: (apiKey) => ({ ...(apiKey && { authorization: `Bearer ${apiKey}` }) }),
    completionPath: '/chat/completions',
    // Sets neither a limit nor a temperature, because the many servers with this interface support different ones.
    body: (model, instructions, message) => ({
      model,
      messages: [
        { role: 'system', content: instructions },
        { role: 'user', content: message },
      ],
    }),
    read(answer) {
      const choice = ChatCompletion.safeParse(answer).data?.choices[0]
      return choice && { text: choice.message.content ?? '', isCutOff: choice.finish_reason === 'length' }
    },
    modelsPath: '/models',
  },
  anthropic: {
    headers: (apiKey) => ({ 'anthropic-version': '2023-06-01', ...(apiKey && { 'x-api-key': apiKey }) }),
    completionPath: '/messages',
    body: (model, instructions, message) => ({
      model,
      max_tokens: MAX_TOKENS,
      system: instructions,
      messages: [{ role: 'user', content: message }],
    }),
    read(answer) {
      const message = Message.safeParse(answer, FIRST_PROBLEM).data
      const texts = message?.content.filter(({ type }) => type === 'text').map(({ text = '' }) => text)
      return texts && { text: texts.join(''), isCutOff: message?.stop_reason === 'max_tokens' }
    },
    modelsPath: '/models?limit=1000',
  },
}

const ProviderError = z.union([
  z.object({ error: z.object({ message: z.string() }) }).transform(({ error }) => error.message),
  z.object({ error: z.string() }).transform(({ error }) => error),
  z.object({ message: z.string() }).transform(({ message }) => message),
])

/** The error message in a provider's response; empty if there is none. */
export const providerMessage = (answer: unknown): string => ProviderError.safeParse(answer).data ?? ''
