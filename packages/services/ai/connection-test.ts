/*
 * Checks a provider's address, key and model by asking for its model list. Unusable settings
 * return before any request, errors thrown by `askProvider` become a status according to their
 * code, and an answer with any other HTTP status is judged by `outcomeOf`. Once the URL is known,
 * each result passes through `report`, which adds that URL and an empty list unless the outcome
 * brings its own models.
 */
import { z } from 'zod'
import type { AiTestView } from '#contract/ipc/views/ai'
import { aiApiRoot, aiProviderProblem, aiReachHint } from '#core-model/ai/ai-endpoint'
import { isVelmarchError, messageOf } from '#core-model/errors'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { type AiHttpAnswer, type AiHttpRequest, askProvider, isRefusal } from './http.ts'
import { WIRE_FORMS, providerMessage } from './providers.ts'

/** Limits how many models a window has to list. */
const MAX_MODELS = 1000

/**
 * Entries stay unchecked here, so that one malformed model does not invalidate the whole list.
 */
const ModelList = z.object({ data: z.array(z.unknown()) })
const Model = z.object({ id: z.string().min(1).max(256) })

type Outcome = Omit<AiTestView, 'url' | 'models'> & { models?: string[] }

/** Requests the list of models, without sending a prompt. Errors are returned as part of the result. */
export async function testConnection(
  http: typeof fetch,
  { kind, baseUrl, model, apiKey }: AiProviderConfig,
  { wsl, ...limits }: Pick<AiHttpRequest, 'clean' | 'timeoutMs'> & { wsl: boolean },
): Promise<AiTestView> {
  if (kind === 'server') return { status: 'not-configured', models: [], url: '' }
  // This URL is for display. The one requested may also have a query, as `modelsPath` does for
  // `anthropic`.
  const url = `${aiApiRoot(baseUrl)}/models`
  const report = (outcome: Outcome): AiTestView => ({ models: [], url, ...outcome })
  // No model is needed, since this list is used to choose one.
  const problem = aiProviderProblem({ kind, baseUrl, model })
  if (problem && problem !== 'model') return report({ status: 'not-configured' })
  try {
    const form = WIRE_FORMS[kind]
    const request = { headers: form.headers(apiKey), ...limits }
    const answer = await askProvider(http, aiApiRoot(baseUrl) + form.modelsPath, request)
    return report(outcomeOf(answer, model.trim(), limits.clean))
  } catch (error) {
    const detail = messageOf(error)
    if (isVelmarchError(error, 'AI_TIMEOUT')) return report({ status: 'timeout' })
    if (isVelmarchError(error, 'AI_BAD_RESPONSE')) return report({ status: 'not-ai', detail })
    // A refused redirect ends here, because its code is none of those named.
    if (!isVelmarchError(error, 'AI_UNREACHABLE')) return report({ status: 'failed', detail })
    const hint = isRefusal(error) && aiReachHint(baseUrl, { wsl })
    return report({ status: 'unreachable', detail, ...(hint && { hint }) })
  }
}

function outcomeOf({ status, json }: AiHttpAnswer, model: string, clean: AiHttpRequest['clean']): Outcome {
  const message = clean(providerMessage(json))
  if (status === 401 || status === 403) return { status: 'unauthorized', ...(message && { detail: message }) }
  const isSuccess = status >= 200 && status < 300
  const list = isSuccess ? ModelList.safeParse(json).data : undefined
  if (!list) {
    // A success without a list, or a 404, suggests that the address is not that of an AI
    // interface. Other statuses are failures: 429 with the message "slow down" gives "HTTP 429:
    // slow down".
    if (isSuccess || status === 404) return { status: 'not-ai', detail: message || `HTTP ${status}` }
    return { status: 'failed', detail: message ? `HTTP ${status}: ${message}` : `HTTP ${status}` }
  }
  // An entry without a valid id yields an empty array, which `flatMap` drops.
  const ids = list.data.slice(0, MAX_MODELS).flatMap((entry) => Model.safeParse(entry).data?.id ?? [])
  const models = [...new Set(ids)]
  if (model === '') return { status: 'no-model', models }
  // An empty list cannot show that the model is missing, so this differs from `model-missing`.
  if (models.length === 0) return { status: 'ok-unlisted', models }
  return { status: models.includes(model) ? 'ok' : 'model-missing', models }
}
