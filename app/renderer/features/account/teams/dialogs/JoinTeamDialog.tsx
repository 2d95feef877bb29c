/*
 * Takes a pasted invite link or bare token and joins the team that it belongs to. The token is
 * worked out anew from the field's text on every render, and both the validation and the request
 * use that token, not the raw text. After the server accepts it, a toast names the team, the team
 * data is refreshed and the dialog closes.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { errorText } from '../../../../validation/error-text.ts'
import { errorIf } from '../../../../validation/fields.ts'
import { refreshTeams } from '../trust-queries.ts'
import { inviteToken } from '../invite-token.ts'
import { explained } from '../refusals.ts'
import { useServerMail } from '../server-mail.ts'

export function JoinTeamDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const isMailed = useServerMail()
  const [link, setLink] = useState('')
  // A link that ends in "/invite/a-b_c?from=mail" gives "a-b_c"; text without such a path is used
  // whole, only trimmed.
  const token = inviteToken(link)
  const form = useFormValidation()
  // Blank text is the one thing refused here, since blanks are trimmed to an empty token. Other
  // text goes to `teams.accept`, which decides whether it is an invite.
  const errors = { link: errorText(errorIf(token === '', 'forms:errors.inviteRequired')) }
  // A rejected request skips the toast, the refresh and the closing, so the pasted text is still
  // there beside the error.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const team = await explained(invoke('teams.accept', { token }))
    toast({ title: t('teams.joined', { team: team.name }), variant: 'success' })
    refreshTeams()
    onClose()
  })
  return (
    <FormDialog
      open
      title={t('teams.joinTitle')}
      description={isMailed && t('teams.joinBody')}
      submitLabel={t('teams.join')}
      busy={isBusy}
      error={error}
      dirty={link !== ''}
      onSubmit={() => form.submit(errors, ['link']) && submit()}
      onOpenChange={onClose}
    >
      <TextField
        autoFocus
        required
        spellCheck={false}
        label={t('teams.inviteLink')}
        help="teams.inviteLink"
        value={link}
        onValueChange={setLink}
        {...form.field('link', errors.link)}
      />
    </FormDialog>
  )
}
