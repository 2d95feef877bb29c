/*
 * Asks for the name of a new tmux session, or for a new name for a session, window or pane. The
 * text is trimmed on each render, and the error, the hint and which buttons work are all derived
 * from that trimmed name. A valid name leaves through `onName` or, for a new session, also through
 * `onAttach`. The dialog does not close itself: its owner has to stop rendering it.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isTmuxSessionName, tmuxNameProblem } from '#core-model/hosts/tmux'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'

/**
 * `id` and `current` exist only for a rename, so `op` has to be checked before they are read.
 */
export type Naming =
  | { op: 'new-session' }
  | { op: 'rename-session' | 'rename-window' | 'rename-pane'; id: string; current: string }

interface NameDialogProps {
  naming: Naming
  sessionNames: readonly string[]
  onName: (name: string) => void
  /** Used instead of `onName`: a terminal that attaches to a missing session creates it. */
  onAttach: (name: string) => void
  onCancel: () => void
}

/**
 * The kind picks the naming rules, and only the kind `session` is checked for duplicates.
 */
const NAME_KIND = {
  'new-session': 'session',
  'rename-session': 'session',
  'rename-window': 'window',
  'rename-pane': 'pane',
} as const

export function NameDialog({ naming, sessionNames, onName, onAttach, onCancel }: NameDialogProps) {
  const { t } = useTranslation('hosts')
  const isNew = naming.op === 'new-session'
  const current = isNew ? '' : naming.current
  const [text, setText] = useState(current)
  const name = text.trim()
  const kind = NAME_KIND[naming.op]
  // An empty name is no problem to report, yet `isValid` still keeps it from being submitted.
  const problem = name === '' ? null : tmuxNameProblem(name, kind)
  // Keeping the old name is not a clash, although the list contains it.
  const isTaken = kind === 'session' && name !== current && sessionNames.includes(name)
  const isValid = name !== '' && !problem && !isTaken
  // Stricter than `isValid`: a name may be good enough to create a session but not to attach to
  // it.
  const isAttachable = isValid && isTmuxSessionName(name)
  return (
    <FormDialog
      open
      onOpenChange={onCancel}
      dirty={name !== '' && name !== current}
      title={t(isNew ? 'tmux.newTitle' : 'tmux.renameTitle')}
      submitLabel={t(isNew ? 'tmux.create' : 'tmux.rename')}
      submitDisabled={!isValid}
      onSubmit={() => onName(name)}
      footerStart={
        isNew && (
          <Button disabled={!isAttachable} onClick={() => onAttach(name)}>
            {t('tmux.startAttach')}
          </Button>
        )
      }
    >
      <Field
        label={t('tmux.nameLabel')}
        htmlFor="tmux-name"
        help="tmux.name"
        error={problem ? t(`tmux.nameProblem_${problem}`) : isTaken && t('tmux.nameExists')}
        hint={isNew && isValid && !isAttachable && t('tmux.attachNeedsSafeName')}
      >
        <Input
          id="tmux-name"
          autoFocus
          spellCheck={false}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
    </FormDialog>
  )
}
