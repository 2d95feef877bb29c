/*
 * Leads through a form step by step and ends with a summary, all inside one `EditorForm`. The only
 * state of its own besides the validation is the index of the step; values and errors come from
 * the caller. Next and Enter both go through `submit`, which checks the current step before it
 * moves on, and in the summary checks all steps before it finishes. `show` changes the step and
 * then repairs the focus.
 */
import { type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { Button } from '../controls/Button.tsx'
import { EditorForm } from './EditorForm.tsx'
import { firstControl } from '../layers/focus.ts'
import { type FormErrors, type FormValidation, useFormValidation } from './form-validation.ts'
import { helpScopeOf } from '../help/help-scope.ts'
import { InfoRow } from './InfoRow.tsx'
import { InfoTip } from '../help/InfoTip.tsx'
import { ProgressBar } from '../display/ProgressBar.tsx'
import { SettingsGroup } from './SettingsGroup.tsx'

export interface WizardStep {
  id: string
  title: string
  help?: HelpId
  hint?: string
  /** The fields that must be valid before the next step, in the order of the form. */
  fields: readonly string[]
  /**
   * The fields have to be bound to the validation given here or to the one passed to the wizard,
   * as that is what `submit` uses to show errors and to move the focus.
   */
  render: (form: FormValidation) => ReactNode
}

interface ReviewRow {
  key: string
  label: string
  value: string
  /**
   * Has no effect on an empty value, for which a placeholder is shown.
   */
  stacked?: boolean
}

export interface WizardProps {
  steps: readonly WizardStep[]
  /** That of the whole form, if its fields are bound to it. */
  validation?: FormValidation
  /** The errors of all steps. */
  errors: FormErrors
  review: readonly ReviewRow[]
  reviewExtra?: ReactNode
  finishLabel: string
  /**
   * Called from the summary only, when not busy and when no field listed in a step has an error.
   * An error under a name that no step lists does not hold it back.
   */
  onFinish: () => unknown
  onSkipToForm: () => void
  onCancel: () => void
  error?: string | null
  busy?: boolean
}

/** Shows the given steps, followed by a summary. */
export function Wizard(props: WizardProps) {
  const { steps, errors, review, reviewExtra, finishLabel, onFinish, onSkipToForm, onCancel, error, busy } = props
  const { t } = useTranslation('forms')
  // Created even if the caller passes a validation, since a hook cannot be called conditionally.
  const ownValidation = useFormValidation()
  const form = props.validation ?? ownValidation
  const fields = useRef<HTMLDivElement>(null)
  const primary = useRef<HTMLButtonElement>(null)
  const [index, setIndex] = useState(0)
  // Guards against steps that have disappeared: with index 3 and two steps left, the position is
  // 2, which is the summary. There `step` is undefined, and the code below tells the summary by
  // that.
  const position = Math.min(index, steps.length)
  const step = steps[position]
  // The summary counts as a step: with three steps the total is 4, and the bar starts at 25%.
  const progress = { current: position + 1, total: steps.length + 1 }

  function show(next: number) {
    // Rendered synchronously, so that the check below sees the new step. If that step has already
    // taken the focus, for instance by `autoFocus`, it keeps it.
    flushSync(() => setIndex(next))
    // The focused field was removed: the focus moves to the new step, or in the summary to the button that Enter
    // presses.
    if (!fields.current?.contains(document.activeElement)) (firstControl(fields.current) ?? primary.current)?.focus()
  }

  function submit() {
    // Only the fields of this step are checked. If one is invalid, `form.submit` shows the
    // messages, focuses the field and returns false, so the step stays.
    if (step) return form.submit(errors, step.fields) && show(position + 1)
    if (busy) return
    // A step that was passed can have an error again, for instance if its rule depends on a later
    // value. The first such step in order is opened.
    const faulty = steps.find((candidate) => candidate.fields.some((name) => errors[name]))
    if (!faulty) return onFinish()
    // Rendered synchronously, so that the invalid field exists and can get the focus.
    flushSync(() => setIndex(steps.indexOf(faulty)))
    // Known to fail at this point: it is called to show the messages and to focus the field.
    form.submit(errors, faulty.fields)
  }

  const hint = step ? step.hint : t('wizard.reviewHint', { action: finishLabel })
  const actions = (
    <>
      <Button variant="link" size="inline" className="mr-auto" onClick={() => onSkipToForm()}>
        {t('wizard.skipToForm')}
      </Button>
      <Button onClick={() => (position === 0 ? onCancel() : show(position - 1))}>
        {t(position === 0 ? 'wizard.cancel' : 'wizard.back')}
      </Button>
      <Button ref={primary} type="submit" variant="primary" busy={!step && busy}>
        {step ? t('wizard.next') : finishLabel}
      </Button>
    </>
  )
  return (
    <EditorForm onSubmit={submit} error={error} actions={actions} busy={busy}>
      <div className="flex flex-col gap-1.5">
        <p aria-live="polite" className="text-sm text-muted">
          {t('wizard.step', { current: progress.current, total: progress.total })}
        </p>
        <ProgressBar label={t('wizard.progress')} value={(progress.current / progress.total) * 100} steps={progress} />
      </div>
      <div className="-mb-2 flex flex-col gap-0.5">
        <div className="flex items-center gap-1.5">
          <h3 className="font-semibold">{step?.title ?? t('wizard.review')}</h3>
          {step?.help && <InfoTip key={step.id} help={step.help} label={step.title} />}
        </div>
        {hint && <p className="text-sm text-muted">{hint}</p>}
      </div>
      {step ? (
        <div
          key={step.id}
          ref={fields}
          {...(step.help && helpScopeOf(step.help))}
          className="flex flex-col gap-4 rounded-lg border p-4"
        >
          {step.render(form)}
        </div>
      ) : (
        <>
          <SettingsGroup>
            {review.map(({ key, label, value, stacked }) => (
              <InfoRow key={key} label={label} value={value || t('wizard.empty')} stacked={stacked && value !== ''} />
            ))}
          </SettingsGroup>
          {reviewExtra}
        </>
      )}
    </EditorForm>
  )
}
