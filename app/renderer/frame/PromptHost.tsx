import { createElement, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../kit/controls/Button.tsx'
import { takesKeys } from '../kit/layers/focus.ts'
import { UnaskedDialog } from '../kit/layers/UnaskedDialog.tsx'
import { useIsAppBlocked } from '../state/lock.ts'
import { CONNECT_PROMPT_KINDS, type Prompt, promptProgressId, usePromptsStore } from '../state/prompts.ts'
import { useSettings } from '../state/settings.ts'
import { useConnectProgress } from '../workspace/connect-progress.ts'
import { useWorkspaceStatus } from '../workspace/status.ts'
import { Boundary } from './Boundary.tsx'
import { getPrompt, useRegistered } from './registry.ts'

/** A question may arrive before its session is connected to a pane, and waits this long for it. */
const OWNER_GRACE_MS = 1500

/** Shows the main process's questions, one at a time, unless a connect screen shows them. */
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

  // Joined to a string, so that the timer restarts only when the set changes.
  const waiting = queue.flatMap((prompt) => (placeOf(prompt) === 'waiting' ? [prompt.promptId] : [])).join('\n')
  useEffect(() => {
    if (!waiting) return undefined
    const timer = setTimeout(() => setOrphans((ids) => [...ids, ...waiting.split('\n')]), OWNER_GRACE_MS)
    return () => clearTimeout(timer)
  }, [waiting])

  // An older question that becomes a dialog has to wait: it must not get what is typed for the visible one.
  const dialogs = queue.filter((prompt) => placeOf(prompt) === 'dialog')
  const shown = dialogs.find(({ promptId }) => promptId === shownId) ?? dialogs[0]
  if (shown?.promptId !== shownId) setShownId(shown?.promptId)
  return shown
}

/** If the feature for a question is missing, the person can still deny it. */
function UnsupportedPrompt({ prompt: { promptId, kind } }: { prompt: Prompt }) {
  const { t } = useTranslation()
  const dismiss = () => usePromptsStore.getState().dismiss(promptId)
  return (
    <UnaskedDialog
      title={t('prompt.unsupportedTitle')}
      description={t('prompt.unsupportedBody', { kind })}
      footer={
        <Button {...takesKeys} onClick={dismiss}>
          {t('prompt.dismiss')}
        </Button>
      }
    />
  )
}
