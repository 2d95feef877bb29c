/*
 * Confirms the rotation of a vault's key after listing who will receive the new one, each with a
 * safety number to look over. The fetched recipients decide both what is shown and whether the
 * form can be submitted. Submitting hands the change to signOrPropose, together with a callback
 * that performs the rotation, and then refreshes the teams and closes the dialog.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import type { RotationRecipient, TeamTrustView } from '#core-model/account/team-views'
import { messageOf } from '#core-model/errors'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { toast } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { SafetyNumber, KeyConfirmedBy } from './trust-controls.tsx'
import { refreshTeams, useTeamTrust } from '../team-queries.ts'
import { nameOf, signOrPropose } from '../team.ts'

/** The height of a recipient's row, with two lines. */
const ROW_HEIGHT = 52

interface RotateDialogProps {
  team: TeamView
  vault: { id: string; name: string }
  /** The current key is no longer used, because one of its envelopes did not match. */
  closesCurrent?: boolean
  onClose: () => void
}

export function RotateDialog({ team, vault, closesCurrent = false, onClose }: RotateDialogProps) {
  const { t } = useTranslation('account')
  const vaultId = vault.id
  const recipients = useQuery({
    queryKey: ['teams', 'rotationRecipients', vaultId],
    queryFn: () => invoke('teams.rotationRecipients', { vaultId }),
    // Not cached: since the last time, a number may have been verified or changed.
    gcTime: 0,
  })
  // Undefined until the trust query has data, or if it has no entry for this team. The rows still
  // render then, without the line about who confirmed a key.
  const view = useTeamTrust().data?.find(({ teamId }) => teamId === team.id)
  // Empty while loading and after a failure, so isBlocked is false in both cases. That is why
  // submitting also requires recipients.isSuccess.
  const list = recipients.data ?? []
  // One changed key stops the whole rotation: with three recipients of whom one has keyChanged,
  // nobody gets a new key from here.
  const isBlocked = list.some(({ keyChanged }) => keyChanged)
  // The length check matters because some() is false for an empty list: without it, the legacy
  // description would show during loading. A single signed recipient is enough for the normal
  // text.
  const isLegacy = list.length > 0 && !list.some(({ signed }) => signed)
  // The condition mirrors submitDisabled below, so change both together.
  const { submit, isBusy, error } = useSubmit(recipients.isSuccess && !isBlocked, async () => {
    // The success toast belongs to the callback, so it appears only if the rotation itself ran and
    // succeeded. Refreshing and closing follow whenever signOrPropose resolves; a rejection skips
    // both and leaves the dialog open.
    await signOrPropose(team, view, { kind: 'vaults.rotate', op: { vaultId } }, async () => {
      await invoke(closesCurrent ? 'teams.vaults.rotateNow' : 'teams.rotate', { vaultId })
      toast({ title: t('teams.rotated'), variant: 'success' })
    })
    refreshTeams()
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('trust.rotateTitle', { vault: vault.name })}
      description={t(isLegacy ? 'trust.rotateLegacy' : 'trust.rotateBody')}
      submitLabel={t('teams.rotateKeys')}
      submitDisabled={!recipients.isSuccess || isBlocked}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      {recipients.isPending && <ListSkeleton rowHeight={ROW_HEIGHT} />}
      <ul className="flex flex-col divide-y empty:hidden">
        {list.map((recipient) => (
          <Recipient key={recipient.userId} team={team} view={view} recipient={recipient} />
        ))}
      </ul>
      {isBlocked && <ErrorText>{t('trust.rotateBlocked')}</ErrorText>}
      {recipients.error && <ErrorText>{messageOf(recipients.error)}</ErrorText>}
    </FormDialog>
  )
}

interface RecipientProps {
  team: TeamView
  view: TeamTrustView | undefined
  recipient: RotationRecipient
}

function Recipient({ team, view, recipient }: RecipientProps) {
  const { t } = useTranslation('account')
  const { userId, safetyNumber, keyChanged } = recipient
  return (
    <li className="flex items-center gap-3 py-2">
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <span className="font-medium wrap-anywhere">{nameOf(team, userId)}</span>
        <KeyConfirmedBy team={team} view={view} userId={userId} />
        <span className="text-sm text-muted">
          <SafetyNumber value={safetyNumber} />
        </span>
      </div>
      {keyChanged && <Badge tone="danger">{t('trust.memberKeyChanged')}</Badge>}
    </li>
  )
}
