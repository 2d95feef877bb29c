/*
 * A form dialog that checks the shape of an invite link in the renderer, hands it to joinShare and
 * closes once that has succeeded.
 */
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { TextField } from '../../kit/forms/TextField.tsx'
import { joinShare } from '../../workspace/share/shares.ts'

/** The main process validates the rest of the link. */
const INVITE = /^https?:\/\/[^\s#]+\/share\/[^\s#/]+#[\w-]+\.[\da-f-]{36}$/i

export function JoinShareDialog({ close }: QueuedProps<'joinShare'>) {
  const { t } = useTranslation('terminal')
  const form = useForm({
    values: { link: '' },
    // A blank link gets its own message. Other text must match INVITE after trimming, and a match
    // leaves false, which stands for no error.
    validate: ({ link }) => ({
      link: link.trim() === '' ? t('share.linkRequired') : !INVITE.test(link.trim()) && t('share.invalidLink'),
    }),
    // A rejected join never reaches close here, so the typed link is not lost.
    submit: ({ link }) => joinShare(link).then(close),
  })
  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('share.joinTitle')}
      description={t('share.joinBody')}
      submitLabel={t(form.isBusy ? 'share.joining' : 'share.join')}
      {...form.dialog}
    >
      <TextField
        autoFocus
        required
        label={t('share.inviteLink')}
        help="share.inviteLink"
        placeholder="https://sync.example.com/share/…#…"
        className="font-mono"
        {...form.field('link')}
      />
    </FormDialog>
  )
}
