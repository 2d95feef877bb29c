import { createElement, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../kit/controls/Button.tsx'
import { Dialog } from '../kit/layers/Dialog.tsx'
import { useIsAppBlocked } from '../state/lock.ts'
import { CONNECT_PROMPT_KINDS, type Prompt, promptProgressId, usePromptsStore } from '../state/prompts.ts'
import { useSettings } from '../state/settings.ts'
import { useConnectProgress } from '../workspace/connect-progress.ts'
import { useWorkspaceStatus } from '../workspace/status.ts'
import { Boundary } from './Boundary.tsx'
import { getPrompt, useRegistered } from './registry.ts'

/** A question can overtake the answer that binds its session to a pane; this is how long it waits for one. */
const OWNER_GRACE_MS = 1500

/** Draws the main process's questions that no connect screen shows, one at a time. */
export function PromptHost() {
  const prompt = useDialogPrompt()
  const component = useRegistered(() => prompt && getPrompt(prompt.kind))
  if (useIsAppBlocked() || !prompt) return null
  const { promptId } = prompt
  const unsupported = <UnsupportedPrompt key={promptId} prompt={prompt} />
  if (!component) return unsupported
  return (
    <Boundary key={promptId} name={prompt.kind} whenFailed={() => unsupported}>
      {createElement(component, {
        prompt,
        respond: (response) => usePromptsStore.getState().respond(promptId, response),
      })}
    </Boundary>
  )
}

function useDialogPrompt(): Prompt | undefined {
  const queue = usePromptsStore((store) => store.queue)
  const sessionToPane = useWorkspaceStatus((status) => status.sessionToPane)
  const owners = useConnectProgress((store) => store.owners)
  const hasScreens = useConnectProgress((store) => store.createControl !== null)
  const wantsScreens = useSettings(({ settings }) => settings['terminal.connectScreen'] !== 'never')
  const [orphans, setOrphans] = useState<string[]>([])
  const [shownId, setShownId] = useState<string>()

  function placeOf(prompt: Prompt): 'dialog' | 'screen' | 'waiting' {
    const progressId = promptProgressId(prompt)
    if (!hasScreens || !wantsScreens || !progressId || !CONNECT_PROMPT_KINDS.has(prompt.kind)) return 'dialog'
    if (progressId in sessionToPane || progressId in owners) return 'screen'
    return orphans.includes(prompt.promptId) ? 'dialog' : 'waiting'
  }

  // As one text, so that the timer starts anew only when the set changes.
  const waiting = queue.flatMap((prompt) => (placeOf(prompt) === 'waiting' ? [prompt.promptId] : [])).join('\n')
  useEffect(() => {
    if (!waiting) return undefined
    const timer = setTimeout(() => setOrphans((ids) => [...ids, ...waiting.split('\n')]), OWNER_GRACE_MS)
    return () => clearTimeout(timer)
  }, [waiting])

  // An older question that becomes a dialog waits its turn: it must not get what is typed for the one that shows.
  const dialogs = queue.filter((prompt) => placeOf(prompt) === 'dialog')
  const shown = dialogs.find(({ promptId }) => promptId === shownId) ?? dialogs[0]
  if (shown?.promptId !== shownId) setShownId(shown?.promptId)
  return shown
}

/** A question whose feature is missing can still be denied. */
function UnsupportedPrompt({ prompt: { promptId, kind } }: { prompt: Prompt }) {
  const { t } = useTranslation()
  const dismiss = () => usePromptsStore.getState().dismiss(promptId)
  return (
    <Dialog
      open
      dismissible={false}
      onOpenChange={dismiss}
      title={t('prompt.unsupportedTitle')}
      description={t('prompt.unsupportedBody', { kind })}
      footer={<Button onClick={dismiss}>{t('prompt.dismiss')}</Button>}
    />
  )
}
