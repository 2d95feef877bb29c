/*
 * Edits the comment of a log in a form dialog. The draft starts from the given comment, typing
 * replaces its text, and submitting passes the latest text to the caller, who does the saving.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { LOG_COMMENT_MAX_LENGTH } from '#core-model/terminal/session-log'
import { Textarea } from '../../kit/controls/Textarea.tsx'
import { useDraft } from '../../kit/forms/draft.ts'
import { Field } from '../../kit/forms/Field.tsx'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'

interface CommentDialogProps {
  comment: string
  /** The dialog closes after this has succeeded. */
  onSave: (comment: string) => Promise<unknown>
  /**
   * The dialog is rendered open at all times, so it disappears only when the caller stops
   * rendering it in response to this.
   */
  onClose: () => void
}

export function CommentDialog({ comment, onSave, onClose }: CommentDialogProps) {
  const { t } = useTranslation(['logs', 'common'])
  const id = useId()
  const { values, change, isChanged } = useDraft({ comment })
  // The callback is created again on each render, so it sends the text as last typed, not the
  // comment the dialog started with.
  const { submit, isBusy } = useSubmit(true, () => onSave(values.comment))
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('comment.title')}
      submitLabel={t('common:actions.save')}
      dirty={isChanged}
      busy={isBusy}
      onSubmit={submit}
    >
      <Field label={t('comment.label')} htmlFor={id} help="logs.comment">
        <Textarea
          id={id}
          autoFocus
          rows={3}
          spellCheck
          maxLength={LOG_COMMENT_MAX_LENGTH}
          value={values.comment}
          onChange={({ target }) => change({ comment: target.value })}
        />
      </Field>
    </FormDialog>
  )
}
