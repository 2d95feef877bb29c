/*
 * Lists a team's open invites with a button to withdraw each, and offers the dialog that creates
 * new ones. Both parts meet in the query cache: creating or withdrawing an invite invalidates the
 * team's list, which then loads again. The list holds addresses and expiry times, whereas the
 * links are kept in the dialog's own state and are gone once it closes.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../../format/dates.ts'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { queryClient } from '../../../state/queries.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import { validateEmail } from '../../../validation/fields.ts'
import { useServerMail } from './team-queries.ts'
import { TrustButton } from './trust/trust-controls.tsx'

/**
 * The query and its invalidation must use the same key, or the list would not reload after a
 * change. The team's id in it keeps the lists of different teams apart.
 */
const invitesKey = (teamId: string) => ['teams', 'invites', teamId]
const refreshInvites = (teamId: string) => queryClient.invalidateQueries({ queryKey: invitesKey(teamId) })

/** Whom the team expects, in rows like those of its members. */
export function OpenInvites({ team: { id: teamId } }: { team: TeamView }) {
  const { t } = useTranslation('account')
  // While the list loads, or if it cannot be loaded, `data` is the empty array and no rows appear.
  const { data = [] } = useQuery({
    queryKey: invitesKey(teamId),
    queryFn: () => invoke('teams.invites', { teamId }),
    refetchOnMount: 'always',
  })
  // The address serves as the row's key and names the invite to withdraw. `finally` refreshes the
  // list after a failed withdrawal too, so an invite that has gone in the meantime disappears from
  // it.
  return data.map(({ email, expiresAt }) => (
    <div key={email} className="flex flex-wrap items-center gap-x-3 gap-y-1 px-3 py-2">
      <div className="min-w-40 flex-1 wrap-anywhere">
        <p>{email}</p>
        <p className="text-sm text-muted">{t('teams.invitedUntil', { when: formatDate(expiresAt, DAY_AND_TIME) })}</p>
      </div>
      <TrustButton
        label={t('teams.withdraw')}
        done={t('teams.withdrawn', { email })}
        request={() => invoke('teams.withdrawInvite', { teamId, email }).finally(() => refreshInvites(teamId))}
      />
    </div>
  ))
}

/** Stays open for the next invite. */
export function InviteDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  // Chooses the dialog's wording, and stands in for `isMailed` when the server's answer lacks it.
  const hasMail = useServerMail()
  // The links cannot be read again, so all of them stay until the dialog is closed.
  const [invited, setInvited] = useState<readonly { email: string; link: string; isMailed: boolean }[]>([])
  const form = useForm({
    values: { email: '' },
    // The rule sees the address as typed; trimming happens on submit.
    validate: ({ email }) => errorTexts({ email: validateEmail(email) }),
    // A rejected request ends the submit here: the list of links stays as it was and the address
    // is not cleared.
    async submit(values) {
      const email = values.email.trim()
      // Older servers do not say whether the mail was taken.
      const { link, isMailed = hasMail } = await invoke('teams.invite', { teamId: team.id, email })
      // Newest first, with one entry for each address. If Ben and then Ada are shown and Ben is
      // invited again, the old entry for Ben is dropped and the new one goes on top, so an
      // outdated link is not left beside it and the React keys stay unique.
      setInvited((before) => [{ email, link, isMailed }, ...before.filter((invite) => invite.email !== email)])
      // Not awaited, so the form is ready for the next address before the list has reloaded.
      void refreshInvites(team.id)
      form.reset()
    },
  })
  // Each entry's text has three cases: the mail was sent, the server has mail but did not send
  // this one, or it has no mail at all. In the last two the person has to pass the link on.
  // `aria-atomic={false}` lets a screen reader announce the added entry without reading out the
  // earlier ones.
  return (
    <FormDialog
      open
      title={t('teams.inviteTitle', { team: team.name })}
      description={t(hasMail ? 'teams.inviteBody' : 'teams.inviteByHand')}
      submitLabel={t(hasMail ? 'teams.invite' : 'teams.inviteMember')}
      // After an invite was sent there is nothing to cancel.
      cancelLabel={invited.length > 0 ? t('common:actions.close') : undefined}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <TextField
        autoFocus
        required
        type="email"
        label={t('teams.inviteEmail')}
        help="teams.inviteEmail"
        {...form.field('email')}
      />
      <div role="status" aria-atomic={false} className="flex flex-col gap-3 empty:hidden">
        {invited.map(({ email, link, isMailed }) => (
          <div key={email} className="flex flex-col gap-1.5">
            <p className="font-semibold wrap-anywhere">{email}</p>
            <p>{t(isMailed ? 'teams.inviteLinkSent' : hasMail ? 'teams.inviteNotMailed' : 'teams.inviteLink')}</p>
            <CodeBlock>{link}</CodeBlock>
          </div>
        ))}
      </div>
    </FormDialog>
  )
}
