/*
 * Draws the request field with its run button and error notice, for whichever form owns the text.
 * Typing goes up through onValueChange, while Enter, the button and a retry all lead to the same
 * onRun. The request handle supplies the pending state and the error.
 */
import { type ReactNode, useId } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { AI_MAX_PROMPT_CHARS } from '#core-model/ai/ai-redaction'
import { Textarea } from '../../kit/controls/Textarea.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { AiErrorNotice } from '../../workspace/ai/AiErrorNotice.tsx'
import { AiRunButton } from '../../workspace/ai/AiRunButton.tsx'
import type { AiRequestHandle } from '../../workspace/ai/request.ts'

/**
 * The component keeps no copy of the text, so the owner must store what onValueChange reports, or
 * typing has no effect.
 */
interface AiPromptProps {
  request: AiRequestHandle
  label: string
  help: HelpId
  hint?: ReactNode
  placeholder: string
  runLabel: string
  busyLabel: string
  value: string
  onValueChange: (text: string) => void
  onRun: () => void
}

/** The field for a request, with its progress and errors. Enter sends it. */
export function AiPrompt(props: AiPromptProps) {
  const { request, label, help, hint, placeholder, runLabel, busyLabel, value, onValueChange, onRun } = props
  const id = useId()
  return (
    <>
      <Field htmlFor={id} label={label} help={help} hint={hint}>
        <Textarea
          id={id}
          autoFocus
          rows={3}
          className="min-h-0"
          spellCheck
          maxLength={AI_MAX_PROMPT_CHARS}
          placeholder={placeholder}
          readOnly={request.pending}
          value={value}
          onChange={({ target }) => onValueChange(target.value)}
          onKeyDown={(event) => {
            // Shift+Enter adds a line as usual, and an Enter that confirms an input method's
            // suggestion must not send unfinished text. Enter also gets through when the field is
            // empty or read-only, so the owner has to handle both in onRun.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
            // Keeps the Enter that sends from adding a line break as well.
            event.preventDefault()
            onRun()
          }}
        />
      </Field>
      <AiRunButton
        request={request}
        label={runLabel}
        busyLabel={busyLabel}
        disabled={value.trim() === ''}
        onRun={onRun}
      />
      <AiErrorNotice error={request.error} onRetry={onRun} />
    </>
  )
}
