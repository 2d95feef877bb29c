/*
 * Answers the `ai.*` channels by building an `AiClient` from the current settings for each
 * preview, completion or connection test. A preview records the question under a nonce, and a
 * completion must give that nonce back with the same question before anything is sent. The
 * handlers share one store of previews and one set of running requests, so a nonce is valid only
 * within the registration that made it. A running completion ends when its `requestId` is
 * cancelled or when the container closes.
 */
import { errorWithText } from '#core-model/error-text'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { AiClient } from '#services/ai/client'
import { requireAi } from '#services/ai/permission'
import { aiVaultSecrets } from '#services/ai/secrets'
import type { AppContainer } from '../container/container.ts'
import { Cancellations } from '../ipc/cancellations.ts'
import type { Router } from '../ipc/router.ts'
import { isWsl } from '../windows/chrome.ts'
import { AiPreviews } from './ai-previews.ts'

export function registerAiHandlers(router: Router, container: AppContainer): void {
  const previews = new AiPreviews()
  const running = new Cancellations()
  const closing = new AbortController()
  container.onClose('services', () => closing.abort())

  /** The selection may come from any open terminal. */
  const providerFor = (selectedText: string | undefined) => {
    // Without a selection no session matters and the list stays empty. Sessions that have no
    // `hostId` drop out below, so `requireAi` gets only the ids of hosts.
    const sessions = (selectedText && container.liveSessions?.list()) || []
    return requireAi(
      container.app,
      sessions.flatMap(({ hostId }) => hostId ?? []),
    )
  }

  router.handle('ai.preview', async (question) => {
    const client = await clientOf(container, await providerFor(question.selectedText))
    const outgoing = await client.outgoing({ userPrompt: question.prompt, selectedText: question.selectedText })
    // The nonce is made last, so a preview that fails leaves none behind. It covers the question
    // as the person wrote it, which is what `ai.complete` compares.
    return { ...outgoing, confirm: mustPreview(container), nonce: previews.keep(question) }
  })

  router.handle('ai.complete', async ({ kind, prompt, selectedText, requestId, previewed, previewNonce }) => {
    // The order matters: while AI is off the request fails here and its nonce stays unused. From
    // the next line on the nonce is spent, even if a later check refuses the request.
    if (!container.app.settings.get().aiEnabled) throw errorWithText('AI_DISABLED')
    if (!previews.take(previewNonce, { prompt, selectedText })) throw errorWithText('AI_PREVIEW_REQUIRED')
    // The previewed text is required only if the setting asks for a preview, but the nonce is
    // required in either case.
    if (mustPreview(container) && !previewed) throw errorWithText('AI_PREVIEW_REQUIRED')
    return running.run(requestId, async (cancellation) => {
      // The provider is looked up again, because the settings and the open sessions may have
      // changed since the preview.
      const client = await clientOf(container, await providerFor(selectedText))
      const signal = AbortSignal.any([cancellation, closing.signal])
      const answer = await client.complete({ kind, userPrompt: prompt, selectedText, signal, previewed })
      const { text, truncated, name, destructive } = answer
      if (kind === 'ask') return { text, truncated }
      // A command with a danger level always gets a warning, with a general text if the level
      // comes without a reason.
      const warning = destructive.level ? destructive.reason || 'This command may be destructive' : undefined
      return { text, warning, name }
    })
  })

  router.handle('ai.cancel', ({ requestId }) => running.cancel(requestId))

  router.handle('ai.test', async () => {
    const provider = container.app.settings.get()['ai.provider']
    if (!provider) return { status: 'not-configured', models: [], url: '' }
    return (await clientOf(container, provider)).testConnection()
  })
}

const mustPreview = ({ app }: AppContainer): boolean => app.settings.get()['ai.previewBeforeSend']

async function clientOf({ app, options }: AppContainer, provider: AiProviderConfig): Promise<AiClient> {
  const { account, entities, store } = app
  // The account is asked for its status only if the provider is of the kind `server`. Without a
  // signed-in account `server` stays undefined.
  const isSignedIn = provider.kind === 'server' && (await account.status()).mode === 'account'
  return new AiClient(options.fetch, {
    ...provider,
    // An earlier version stored the key apart from the provider.
    apiKey: provider.apiKey || ((await store.secrets.get('ai.apiKey')) ?? undefined),
    secrets: () => aiVaultSecrets(entities),
    server: isSignedIn ? (request) => account['ai.complete'](request) : undefined,
    wsl: isWsl(),
  })
}
