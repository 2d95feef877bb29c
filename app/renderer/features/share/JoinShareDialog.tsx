import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { useDraft } from '../../kit/forms/draft.ts'
import { useFormValidation } from '../../kit/forms/form-validation.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { TextField } from '../../kit/forms/TextField.tsx'
import { joinShare } from '../../workspace/share/shares.ts'

export function JoinShareDialog({ close }: QueuedProps<'joinShare'>) {
  const { t } = useTranslation('terminal')
  const { values, isChanged, bind } = useDraft({ link: '' })
  const validation = useFormValidation()
  const { submit, isBusy, error: failure } = useSubmit(true, () => joinShare(values.link).then(close))
  const isBlank = values.link.trim() === ''
  const error = isBlank ? t('share.linkRequired') : looksLikeInvite(values.link) ? undefined : t('share.invalidLink')

  return (
    <FormDialog
      open
      onOpenChange={close}
      dirty={isChanged}
      title={t('share.joinTitle')}
      description={t('share.joinBody')}
      submitLabel={t(isBusy ? 'share.joining' : 'share.join')}
      busy={isBusy}
      error={failure}
      onSubmit={() => validation.submit({ link: error }, ['link']) && submit()}
    >
      <TextField
        autoFocus
        required
        label={t('share.inviteLink')}
        help="share.inviteLink"
        placeholder="https://sync.example.com/share/…#…"
        className="font-mono"
        {...bind('link')}
        {...validation.field('link', error)}
      />
    </FormDialog>
  )
}

const INVITE = /^https?:\/\/[^\s#]+\/share\/[^\s#/]+#[\w-]+\.[\da-f-]{36}$/i

/** Whether a text may be an invite link. The main process validates it. */
const looksLikeInvite = (text: string): boolean => INVITE.test(text.trim())
