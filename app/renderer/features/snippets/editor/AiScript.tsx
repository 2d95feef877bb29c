/*
 * Lets the user describe a script and have AI write it into the form. The Enter key, the run
 * button and the retry action all go through `start`, which asks for confirmation if a script
 * would be replaced and otherwise calls `write`. The request itself belongs to the parent, which
 * receives the result through `onWritten`; prompt, warning and confirmation are local state.
 */
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../../commands/accelerators.ts'
import { openSettingsSection } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import type { RequestClose } from '../../../kit/layers/Dialog.tsx'
import { AiErrorNotice } from '../../../workspace/ai/AiErrorNotice.tsx'
import { AiRunButton } from '../../../workspace/ai/AiRunButton.tsx'
import { useAiState } from '../../../workspace/ai/availability.ts'
import type { AiRequestHandle, AiResult } from '../../../workspace/ai/request.ts'

interface AiScriptProps {
  request: AiRequestHandle
  hasScript: boolean
  onWritten: (result: AiResult) => void
  /** Closes the editor, and then calls the given function. */
  leave: RequestClose
}

/** Writes the script from a description. Renders nothing while AI is off. */
export function AiScript({ request, hasScript, onWritten, leave }: AiScriptProps) {
  const { t } = useTranslation(['snippets', 'terminal'])
  const state = useAiState()
  const [prompt, setPrompt] = useState('')
  const [warning, setWarning] = useState<string>()
  const [isAsking, setAsking] = useState(false)
  // The navigation is passed as a callback, so that the settings open after the editor has closed
  // and not behind it.
  const openSettings = () => leave(() => openSettingsSection('ai'))

  // The early returns stand below the hooks, because React needs the same hooks in the same order
  // when the AI state changes between renders.
  if (state === 'off') return null
  if (state === 'needs-setup')
    return (
      <div className="flex flex-col items-start">
        <Button variant="link" size="inline" onClick={openSettings}>
          {t('form.aiSetup')}
        </Button>
        <HelpText>{t('form.aiSetupHint')}</HelpText>
      </div>
    )

  // Closes the confirmation and clears the old warning before the request starts, so that neither
  // is on screen while the new script is being written.
  async function write(): Promise<void> {
    setAsking(false)
    setWarning(undefined)
    const result = await request.run({ kind: 'snippet', prompt: prompt.trim() })
    // Without a result the form's script stays as it was, and the prompt is kept for another try.
    if (!result) return
    setWarning(result.warning)
    onWritten(result)
  }
  // Repeats the checks for a blank prompt and a running request, because Enter and retry do not
  // pass through the button's disabled state. A blank prompt or a pending request makes this do
  // nothing.
  function start(): void {
    if (prompt.trim() === '' || request.pending) return
    if (hasScript) setAsking(true)
    else void write()
  }
  function onKeyDown(event: KeyboardEvent): void {
    // An Enter that belongs to an input method's composition confirms the typed characters, so it
    // must not start a request.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // Enter would submit the form and save the snippet.
    event.preventDefault()
    // The default is prevented even if `start` then does nothing, so Enter on a blank prompt does
    // not save the snippet either.
    start()
  }

  return (
    <div className="flex flex-col gap-2">
      <div onKeyDown={onKeyDown}>
        <TextField
          label={t('form.aiPrompt')}
          help="snippet.aiPrompt"
          hint={t('form.aiHint')}
          placeholder={t('form.aiPromptPlaceholder')}
          value={prompt}
          onValueChange={setPrompt}
        />
      </div>
      <AiRunButton
        request={request}
        variant="secondary"
        label={t('form.aiWand')}
        busyLabel={t('form.aiBusy')}
        disabled={prompt.trim() === ''}
        onRun={start}
      />
      <AiErrorNotice error={request.error} onRetry={start} onOpenSettings={openSettings} />
      {warning && <Notice tone="warning">{t('terminal:ai.destructive', { reason: warning })}</Notice>}
      <ConfirmDialog
        open={isAsking}
        title={t('form.aiReplaceTitle')}
        description={t('form.aiReplaceDescription')}
        onConfirm={() => void write()}
        onCancel={() => setAsking(false)}
      />
    </div>
  )
}
