import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Input } from '../../../kit/controls/Input.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'

interface NamingProps {
  isTaken: (name: string) => boolean
  onClose: () => void
}

interface NameDialogProps extends NamingProps {
  title: string
  confirmLabel: string
  initialName?: string
  onConfirm: (name: string) => void
}

export function NameDialog({ title, confirmLabel, initialName, isTaken, onConfirm, onClose }: NameDialogProps) {
  const { t } = useTranslation('sftp')
  const id = useId()
  const { name, error, inputProps, attempt } = useName(initialName ?? '', isTaken)
  const isUnchanged = name === initialName
  return (
    <FormDialog
      open
      title={title}
      submitLabel={confirmLabel}
      submitDisabled={isUnchanged}
      onSubmit={() => attempt() && onConfirm(name)}
      onOpenChange={onClose}
    >
      <Field label={t('dialog.name')} htmlFor={id} help="sftp.name" error={!isUnchanged && error}>
        <Input id={id} placeholder={t('dialog.namePlaceholder')} {...inputProps} />
      </Field>
    </FormDialog>
  )
}

export function SymlinkDialog(props: NamingProps & { onConfirm: (name: string, target: string) => void }) {
  const { t } = useTranslation('sftp')
  const id = useId()
  const { name, error, inputProps, attempt, wasAttempted } = useName('', props.isTaken)
  const [text, setText] = useState('')
  const target = text.trim()
  return (
    <FormDialog
      open
      title={t('menu.newSymlink')}
      submitLabel={t('dialog.create')}
      onSubmit={() => attempt() && target !== '' && props.onConfirm(name, target)}
      onOpenChange={props.onClose}
    >
      <Field label={t('dialog.linkName')} htmlFor={id} help="sftp.linkName" error={error}>
        <Input id={id} {...inputProps} />
      </Field>
      <Field
        label={t('dialog.linkTarget')}
        htmlFor={`${id}-target`}
        help="sftp.linkTarget"
        error={wasAttempted && target === '' && t('name.targetEmpty')}
      >
        <Input
          id={`${id}-target`}
          className="font-mono"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </Field>
    </FormDialog>
  )
}

function useName(initial: string, isTaken: NamingProps['isTaken']) {
  const { t } = useTranslation('sftp')
  const [text, setText] = useState(initial)
  const [wasAttempted, setAttempted] = useState(false)
  const name = text.trim()
  const problem = nameProblem(name, isTaken)
  return {
    name,
    wasAttempted,
    // The name is empty at first, which is no error yet.
    error: problem && (problem !== 'empty' || wasAttempted) && t(`name.${problem}`),
    inputProps: {
      ref: focusAndSelect,
      value: text,
      onChange: ({ target }: { target: HTMLInputElement }) => setText(target.value),
    },
    /** Returns whether the name is valid. */
    attempt: (): boolean => {
      setAttempted(true)
      return problem === null
    },
  }
}

function focusAndSelect(input: HTMLInputElement | null): void {
  input?.focus()
  input?.select()
}

type NameProblem = 'empty' | 'dot' | 'slash' | 'exists'

/** Expects a trimmed name. */
export function nameProblem(name: string, isTaken: (name: string) => boolean): NameProblem | null {
  if (name === '') return 'empty'
  if (name === '.' || name === '..') return 'dot'
  if (name.includes('/') || name.includes('\0')) return 'slash'
  return isTaken(name) ? 'exists' : null
}
