/*
 * Sends a person's question to the configured chat model and returns the text of its answer. Each
 * call counts against the account's limit before the request goes out, and every failure after
 * that ends in the same refusal, with the reason in the log.
 */
import { z } from 'zod'
import type { AiCompleteBody } from '#contract/api/session'
import { createLogger } from '#core-model/logger'
import type { Handlers, ServerContext, ServerRequest } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'
import { AI_INSTRUCTIONS, SELECTED_LABEL } from '#core-model/ai/instructions'

const logger = createLogger('server.ai')

/** Large models take a while. The client's timeout is longer. */
const TIME_LIMIT_MS = 90_000

/**
 * An answer without a choice, or without text in it, fails to parse. `finish_reason` may be
 * missing or null, which counts as not truncated.
 */
const Completion = z.object({
  choices: z.tuple([z.object({ message: z.object({ content: z.string() }), finish_reason: z.string().nullish() })], {}),
})

/** Passes a question on to the configured model, and stores nothing of it. */
async function complete(
  { config: { ai }, limits }: ServerContext,
  { session, body }: ServerRequest<'ai.complete'>,
): Promise<{ text: string; truncated: boolean }> {
  if (!ai) refuseWithText('AI_NOT_CONFIGURED_offered')
  // Taken before the request, so a call that fails or times out counts as well.
  limits.take('aiCall', session.userId)
  try {
    const response = await fetch(ai.url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(ai.key && { authorization: `Bearer ${ai.key}` }) },
      body: JSON.stringify({
        model: ai.model,
        messages: [
          { role: 'system', content: AI_INSTRUCTIONS[body.kind] },
          { role: 'user', content: messageOf(body) },
        ],
      }),
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    })
    // `fetch` rejects only when no response arrives, so an error status has to be thrown to reach
    // the handler below.
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    const [{ message, finish_reason }] = Completion.parse(await response.json()).choices
    return { text: message.content, truncated: finish_reason === 'length' }
  } catch (error) {
    // The provider's response may repeat the question, so it is not logged.
    logger.warn('the AI did not answer', { reason: error instanceof z.ZodError ? 'no completion' : String(error) })
    refuseWithText('AI_REQUEST_FAILED_silent')
  }
}

/**
 * Joins the parts that are present with blank lines. With only `os` "linux" and the prompt "free
 * space?", the result is "Operating system: linux", a blank line and the question.
 */
function messageOf({ prompt, context, os, shell }: AiCompleteBody): string {
  const system = [os && `Operating system: ${os}`, shell && `Shell: ${shell}`]
  return [...system, prompt, context && `${SELECTED_LABEL}\n${context}`].filter(Boolean).join('\n\n')
}

export const aiHandlers = { 'ai.complete': { wait: complete } } satisfies Handlers
