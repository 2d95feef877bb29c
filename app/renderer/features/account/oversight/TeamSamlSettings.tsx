/*
 * Shows whether a team has SAML sign-in set up and lets the owner edit or remove it. The state
 * comes from a query, and both the save in the edit dialog and the removal end in take, which
 * stores the server's answer in that query's cache. Both dialogs are driven by one piece of state.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamSamlView, TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { TeamSamlDialog } from './TeamSamlDialog.tsx'

/** The owner's row: whether members sign in through an identity provider of the team. */
export function TeamSamlSettings({ team: { id: teamId } }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  // The key used for reading is also the one that take writes to, so the two must stay identical.
  const queryKey = ['teams', 'saml', teamId]
  const { data: saml } = useQuery({ queryKey, queryFn: () => invoke('teams.saml.get', { teamId }) })
  // One value for both dialogs means that they cannot be open at the same time; undefined means
  // neither.
  const [open, setOpen] = useState<'edit' | 'remove'>()
  const close = () => setOpen(undefined)
  // This is undefined while loading as well as when nothing is set up. The edit button therefore
  // tests saml itself, so that it stays disabled until the answer is there.
  const config = saml?.config

  /** Shows the state that the server has returned. */
  function take(answer: TeamSamlView, done: string) {
    // Writing the answer to the cache updates the texts and buttons of the row without another
    // request.
    client.setQueryData(queryKey, answer)
    close()
    toast({ title: done, variant: 'success' })
  }
  // take is called with the awaited answer, so a failed removal skips it: the cache keeps the
  // configuration and the confirmation stays open.
  const { submit: remove, isBusy } = useSubmit(true, () =>
    attempt(async () => take(await invoke('teams.saml.remove', { teamId }), t('saml.removed'))),
  )

  // The edit dialog is mounted on opening and so begins from the current configuration, whereas
  // the confirmation is always mounted and follows its open flag.
  return (
    <div {...helpScope} className={rowClass}>
      <RowText
        label={t('saml.row')}
        help="teams.saml"
        description={
          <span className="flex flex-wrap items-center gap-2">
            {config ? t('saml.on', { organization: config.organization }) : t('saml.off')}
            {config?.requireSso && <Badge tone="warning">{t('saml.requiredBadge')}</Badge>}
          </span>
        }
      />
      <div className="flex gap-1.5">
        {config && (
          <Button size="sm" variant="caution" onClick={() => setOpen('remove')}>
            {t('saml.remove')}
          </Button>
        )}
        <Button size="sm" disabled={!saml} onClick={() => setOpen('edit')}>
          {t(config ? 'saml.edit' : 'saml.setUp')}
        </Button>
      </div>
      {open === 'edit' && saml && (
        <TeamSamlDialog
          teamId={teamId}
          saml={saml}
          onClose={close}
          onSaved={(answer) => take(answer, t('saml.saved'))}
        />
      )}
      <ConfirmDialog
        open={open === 'remove'}
        destructive
        title={t('saml.removeTitle')}
        description={t('saml.removeDescription')}
        confirmLabel={t('saml.remove')}
        busy={isBusy}
        onConfirm={remove}
        onCancel={close}
      />
    </div>
  )
}
