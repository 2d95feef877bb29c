import { z } from 'zod'
import type { AiProviderConfig } from '#core-model/settings/settings-records'

export interface AiAnswer {
  text: string
  /** The model had not finished. */
  isCutOff: boolean
}

/** How a kind of provider is spoken to, below the root of its interface. */
interface WireForm {
  headers(apiKey: string | undefined): Record<string, string>
  completionPath: string
  body(model: string, instructions: string, message: string): unknown
  /** Nothing when it is no answer of this kind of provider. */
  read(answer: unknown): AiAnswer | undefined
  /** Lists the models, in the same form for both. */
  modelsPath: string
}

/** Anthropic demands a limit. It is far above any command or script, and below what its smallest models allow. */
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
    // No limit and no temperature: the many servers that speak this form disagree on them.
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
      const message = Message.safeParse(answer).data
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

/** What a provider says of a request that it refused; empty when it says nothing. */
export const providerMessage = (answer: unknown): string => ProviderError.safeParse(answer).data ?? ''
