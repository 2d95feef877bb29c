/*
 * The variant of an editor form that shows its fields on one page, with the buttons in the footer
 * of `EditorForm` and an optional link above the fields that switches to the wizard.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { EditorForm } from './EditorForm.tsx'

export interface FullFormProps {
  submitLabel: string
  onSubmit: () => unknown
  onUseWizard?: () => void
  onCancel?: () => void
  error?: string | null
  extraActions?: ReactNode
  busy?: boolean
  readOnly?: boolean
  children: ReactNode
}

export function FullForm(props: FullFormProps) {
  const { submitLabel, onSubmit, onUseWizard, onCancel, error, extraActions, busy, readOnly, children } = props
  const { t } = useTranslation('forms')
  // When read-only this is `false`, so `EditorForm` draws a footer only if there is an error to
  // show.
  const actions = !readOnly && (
    <>
      {extraActions && <div className="mr-auto flex items-center gap-2">{extraActions}</div>}
      {onCancel && <Button onClick={() => onCancel()}>{t('wizard.cancel')}</Button>}
      <Button type="submit" variant="primary" busy={busy}>
        {submitLabel}
      </Button>
    </>
  )
  // Withholding `onSubmit` makes `Form` swallow any submit event, so a save cannot start twice or
  // from a read-only form, however the submit was triggered.
  return (
    <EditorForm onSubmit={busy || readOnly ? undefined : onSubmit} error={error} actions={actions} busy={busy}>
      {onUseWizard && (
        <Button variant="link" size="inline" className="-mb-2 self-start" onClick={() => onUseWizard()}>
          {t('wizard.useWizard')}
        </Button>
      )}
      {children}
    </EditorForm>
  )
}
