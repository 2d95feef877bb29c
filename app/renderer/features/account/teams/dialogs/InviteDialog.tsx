/*
 * Asks for an email address, invites it to the team and then shows the invite's link below the
 * field. The typed address is validated on every render, and a submit reaches the server only if
 * `form.submit` accepts it. Success stores the link and empties the form, so another address can
 * follow in the same dialog. Whether the server sends mail changes the wording, not the request.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { CodeBlock } from '../../../../kit/display/CodeBlock.tsx'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { errorText } from '../../../../validation/error-text.ts'
import { validateEmail } from '../../../../validation/fields.ts'
import { explained } from '../refusals.ts'
import { useServerMail } from '../server-mail.ts'

/** Stays open for the next invite. */
export function InviteDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const isMailed = useServerMail()
  const [email, setEmail] = useState('')
  // Holds one link: the next successful invite replaces it. Until the first one it is undefined,
  // which hides the link and leaves the cancel button its default label.
  const [link, setLink] = useState<string>()
  const form = useFormValidation()
  // Derived from the current text, so it needs no state of its own and cannot lag behind the
  // field.
  const errors = { email: errorText(validateEmail(email)) }
  // If the request is rejected, the lines after it do not run: the typed address stays for another
  // try, and so does the link of an earlier invite.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const invite = await explained(invoke('teams.invite', { teamId: team.id, email: email.trim() }))
    setLink(invite.link)
    // An empty field also makes `dirty` false, so the finished invite no longer counts as unsaved
    // input.
    setEmail('')
    form.reset()
  })
  return (
    <FormDialog
      open
      title={t('teams.inviteTitle', { team: team.name })}
      description={t(isMailed ? 'teams.inviteBody' : 'teams.inviteByHand')}
      submitLabel={t(isMailed ? 'teams.invite' : 'teams.inviteMember')}
      // After an invite was sent there is nothing to cancel.
      cancelLabel={link && t('common:actions.close')}
      busy={isBusy}
      error={error}
      dirty={email !== ''}
      onSubmit={() => form.submit(errors, ['email']) && submit()}
      onOpenChange={onClose}
    >
      <TextField
        autoFocus
        required
        type="email"
        label={t('teams.inviteEmail')}
        help="teams.inviteEmail"
        value={email}
        onValueChange={setEmail}
        {...form.field('email', errors.email)}
      />
      {link && (
        <div role="status" className="flex flex-col gap-1.5">
          <p>{t(isMailed ? 'teams.inviteLinkSent' : 'teams.inviteLink')}</p>
          <CodeBlock>{link}</CodeBlock>
        </div>
      )}
    </FormDialog>
  )
}
