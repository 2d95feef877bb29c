import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Button, type ButtonVariant } from '../controls/Button.tsx'
import { Dialog, type DialogProps, useRequestClose } from '../layers/Dialog.tsx'
import { ErrorText } from '../display/ErrorText.tsx'
import { reveal } from '../reveal.ts'
import { Fields } from './Fields.tsx'
import { Form } from './Form.tsx'

export interface FormDialogProps extends Omit<DialogProps, 'footer'> {
  submitLabel: string
  submitVariant?: ButtonVariant
  /** The caller validates, saves and closes. */
  onSubmit: () => unknown
  busy?: boolean
  submitDisabled?: boolean
  error?: string | null
  footerStart?: ReactNode
  /** Shown above the fields, and outside the form: it may contain a form of its own. */
  lead?: ReactNode
  cancelLabel?: string
}

export function FormDialog(props: FormDialogProps) {
  const { submitLabel, submitVariant = 'primary', onSubmit, busy, submitDisabled, ...rest } = props
  const { error, footerStart, lead, cancelLabel, children, ...dialog } = rest
  const formId = useId()
  const isHeld = busy || submitDisabled
  const footer = (
    <>
      {footerStart && <div className="mr-auto flex items-center gap-2">{footerStart}</div>}
      <CancelButton label={cancelLabel} />
      {/* With `form`, this is the default button, which Enter in a field presses. */}
      <Button type="submit" form={formId} variant={submitVariant} busy={busy} disabled={submitDisabled}>
        {submitLabel}
      </Button>
    </>
  )
  return (
    <Dialog {...dialog} footer={footer}>
      {lead}
      <Form id={formId} className="flex flex-col gap-4" onSubmit={isHeld ? undefined : onSubmit}>
        <Fields busy={busy} className="contents">
          {children}
        </Fields>
        {error && <ErrorText ref={reveal}>{error}</ErrorText>}
      </Form>
    </Dialog>
  )
}

/** Closes the dialog around it, after a question if there is unsaved input. */
export function CancelButton({ label }: { label: string | undefined }) {
  const { t } = useTranslation()
  const requestClose = useRequestClose()
  return <Button onClick={requestClose}>{label ?? t('actions.cancel')}</Button>
}
