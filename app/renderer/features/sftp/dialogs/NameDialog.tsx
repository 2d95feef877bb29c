/*
 * Collects names for new, renamed and linked entries, and hands them on trimmed. Both dialogs
 * check their input through the same name rules, which give a problem code that is then translated
 * into the field's error. Whether a name is taken is asked of the caller, so nothing here knows
 * the folder.
 */
import { useTranslation } from 'react-i18next'
import { i18n } from '../../../i18n/i18n.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'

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
  // For a new entry initialName is undefined, so no text counts as unchanged, not even an empty
  // one.
  const isUnchanged = (name: string) => name.trim() === initialName
  const form = useForm({
    values: { name: initialName ?? '' },
    // An unchanged name is exempt, because the entry being renamed would itself be found as taken.
    // The submit button is disabled for it instead.
    validate: ({ name }) => ({ name: !isUnchanged(name) && nameError(name, isTaken) }),
    submit: ({ name }) => onConfirm(name.trim()),
  })
  return (
    <FormDialog
      open
      title={title}
      submitLabel={confirmLabel}
      submitDisabled={isUnchanged(form.values.name)}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <TextField
        label={t('dialog.name')}
        help="sftp.name"
        placeholder={t('dialog.namePlaceholder')}
        {...form.field('name')}
      />
    </FormDialog>
  )
}

export function SymlinkDialog(props: NamingProps & { onConfirm: (name: string, target: string) => void }) {
  const { t } = useTranslation('sftp')
  const form = useForm({
    values: { name: '', target: '' },
    // The target only has to be more than blanks; whether it exists is not checked.
    validate: ({ name, target }) => ({
      name: nameError(name, props.isTaken),
      target: target.trim() === '' && t('name.targetEmpty'),
    }),
    submit: ({ name, target }) => props.onConfirm(name.trim(), target.trim()),
  })
  return (
    <FormDialog
      open
      title={t('menu.newSymlink')}
      submitLabel={t('dialog.create')}
      onOpenChange={props.onClose}
      {...form.dialog}
    >
      <TextField label={t('dialog.linkName')} help="sftp.linkName" {...form.field('name')} />
      <TextField
        label={t('dialog.linkTarget')}
        help="sftp.linkTarget"
        className="font-mono"
        {...form.field('target')}
      />
    </FormDialog>
  )
}

/** Expects a trimmed name. */
export function nameProblem(name: string, isTaken: (name: string) => boolean) {
  // The first problem found wins, and isTaken is asked only about names that pass the other tests.
  // So ".." gives "dot" and "a/b" gives "slash", as does a name with a NUL character, while "..a"
  // is fine.
  if (name === '') return 'empty'
  if (name === '.' || name === '..') return 'dot'
  if (name.includes('/') || name.includes('\0')) return 'slash'
  return isTaken(name) ? 'exists' : null
}

/**
 * Trims first, as nameProblem expects, so "  " is reported as empty. It uses the global i18n
 * object because hooks are not available outside a component. Null means no error.
 */
function nameError(text: string, isTaken: NamingProps['isTaken']): string | null {
  const problem = nameProblem(text.trim(), isTaken)
  return problem && i18n.t(`sftp:name.${problem}`)
}
