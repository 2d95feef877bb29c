/*
 * Asks for confirmation before a member is removed from a team, and afterwards lists the
 * credentials that the member knew. That list is fetched while the confirmation is open and kept
 * in local state once the removal went through, which switches the component from the confirmation
 * to the closing list. The removal itself goes through signOrPropose: if its callback never runs,
 * the dialog just closes. The confirmation and the closing list share one renderer, which groups
 * passwords and keys into a text block.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { KnownCredential, TeamTrustView } from '#core-model/account/team-views'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { errorText } from '../../../format/connect.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useStepUp } from './step-up.tsx'
import { refreshTeams } from './team-queries.ts'
import { type MemberOfTeam, nameOf, signOrPropose } from './team.ts'

/** What happens to the member's account. */
type RemoveMode = InvokeInput<'teams.removeMember'>['mode']

interface RemoveMemberDialogProps {
  team: TeamView
  view: TeamTrustView | undefined
  member: MemberOfTeam
  /** Whether this account owns the team. */
  isOwner: boolean
  /**
   * Sent with the removal unchanged. TeamMembers sets it only when the view is secured and this
   * account may rotate the vaults' keys.
   */
  rotatesKeys: boolean
  onClose: () => void
}

export function RemoveMemberDialog({ team, view, member, isOwner, rotatesKeys, onClose }: RemoveMemberDialogProps) {
  const { t } = useTranslation('account')
  const id = useId()
  const { userId, email } = member
  // What destroys something is never chosen in advance.
  const [mode, setMode] = useState<RemoveMode>('convert')
  // Fixed at the first render. The refresh after the removal may bring a team without this member,
  // and the closing list still needs the name for its title.
  const [name] = useState(nameOf(team, userId))
  /** After the removal: what the member could read before it. The server can no longer say that. */
  const [left, setLeft] = useState<readonly KnownCredential[]>()
  const stepUp = useStepUp()
  // Has the same key as the query in KnownToMember, so the list on screen and the list kept for
  // later come from one cache entry.
  const known = useKnownCredentials(team.id, userId)
  // Confirming has to wait until the query has settled, or the closing list could be lost. A
  // failed query counts as settled: the removal can go on, with an empty list, while KnownToMember
  // shows the error.
  const { submit, isBusy, error } = useSubmit(!known.isPending, async () => {
    // Taken before the first await, so that no later change of the query result can replace it.
    const credentials = known.data ?? []
    // Turns false only when the callback below has removed the member. If signOrPropose finishes
    // without that, there is no removal to follow up yet.
    let isProposed = true
    await signOrPropose(team, view, { kind: 'members.remove', op: { userId } }, async () => {
      const keys = await stepUp.run(() => invoke('teams.removeMember', { teamId: team.id, userId, mode, rotatesKeys }))
      isProposed = false
      if (keys?.rotated) toast({ title: t('teams.rotated'), variant: 'success' })
      // The member is already gone at this point, so each key error gets its own toast. Throwing
      // instead would present the whole removal as failed.
      for (const error of keys?.errors ?? []) toast({ title: errorText(error), variant: 'error' })
    })
    refreshTeams()
    // With three known credentials, a completed removal goes on to the closing list, while a mere
    // proposal closes the dialog. An empty list closes it in both cases.
    if (isProposed || credentials.length === 0) onClose()
    else setLeft(credentials)
  })
  if (left) return <RemovedDialog name={name} credentials={left} isComplete={isOwner} onClose={onClose} />
  return (
    <>
      <ConfirmDialog
        open
        destructive
        title={t('teams.removeTitle')}
        description={t('teams.removeDescription')}
        confirmLabel={t('teams.remove')}
        confirmDisabled={known.isPending}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => !isBusy && onClose()}
      >
        <p className="wrap-anywhere">
          <span className="font-semibold">{member.name || email}</span> <span className="text-muted">{email}</span>
        </p>
        <KnownToMember teamId={team.id} userId={userId} isComplete={isOwner} />
        {/* Older servers do not say which accounts the owner may delete. */}
        {isOwner && member.isDeletable !== false && (
          <Field label={t('teams.removeMode')} help="teams.removeMode" htmlFor={id}>
            <Select
              id={id}
              value={mode}
              onValueChange={setMode}
              options={[
                { value: 'convert', label: t('teams.removeConvert') },
                { value: 'delete', label: t('teams.removeDelete') },
              ]}
            />
          </Field>
        )}
        {error && <ErrorText>{error}</ErrorText>}
      </ConfirmDialog>
      {stepUp.dialog}
    </>
  )
}

/**
 * A gcTime of 0 drops the result as soon as no component uses it, so opening the dialog again
 * later fetches the list anew instead of starting from an old one.
 */
const useKnownCredentials = (teamId: string, userId: string) =>
  useQuery({
    queryKey: ['teams', 'knownCredentials', teamId, userId],
    queryFn: () => invoke('teams.knownCredentials', { teamId, userId }),
    gcTime: 0,
  })

interface KnownToMemberProps extends Pick<KnownCredentialsProps, 'isComplete'> {
  teamId: string
  userId: string
}

/** Lists what to change when the member is removed. */
export function KnownToMember({ teamId, userId, isComplete }: KnownToMemberProps) {
  // The default makes a pending query look like an empty list, so nothing is rendered until there
  // is something to change.
  const { data = [], error } = useKnownCredentials(teamId, userId)
  if (error) return <ErrorText>{messageOf(error)}</ErrorText>
  return data.length > 0 && <KnownCredentials credentials={data} isComplete={isComplete} />
}

/** Lists what to change now that the member is removed. */
export function RemovedDialog({
  name,
  onClose,
  ...known
}: KnownCredentialsProps & { name: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('teams.removedTitle', { name })}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t('common:actions.close')}
        </Button>
      }
    >
      <KnownCredentials {...known} />
    </Dialog>
  )
}

interface KnownCredentialsProps {
  credentials: readonly KnownCredential[]
  /** Whether this account can open every vault of the team. */
  isComplete: boolean
}

/** What somebody who leaves goes on knowing, as a list to work through. */
function KnownCredentials({ credentials, isComplete }: KnownCredentialsProps) {
  const { t } = useTranslation('account')
  // Returns an array with one block or none, so that spreading it leaves out an empty group along
  // with its title and the blank line between groups. Vault 'Ops' with the keys 'web' and 'db'
  // gives the title followed by 'Ops: db' and 'Ops: web'.
  const linesOf = (title: string, isKey: boolean) => {
    const lines = credentials.filter((each) => each.isKey === isKey).map(({ vault, name }) => `${vault}: ${name}`)
    // Each line starts with its vault, so sorting the lines also keeps the entries of a vault
    // together. toSorted returns a new array.
    return lines.length > 0 ? [`${title}\n${lines.toSorted().join('\n')}`] : []
  }
  return (
    <div className="flex flex-col gap-1.5">
      <p>{t('teams.known')}</p>
      {/* Lets it be scrolled with the keyboard. */}
      <div className="max-h-48 overflow-y-auto" tabIndex={0}>
        <CodeBlock>
          {[...linesOf(t('teams.knownPasswords'), false), ...linesOf(t('teams.knownKeys'), true)].join('\n\n')}
        </CodeBlock>
      </div>
      {!isComplete && <p className="text-muted">{t('teams.knownMore')}</p>}
    </div>
  )
}
