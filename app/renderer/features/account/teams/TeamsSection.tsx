/*
 * Shows the account's teams: ownership offers, teams that are gone, a list to choose from and the
 * details of one team. `TeamsSection` holds the chosen id and which dialog is open, and the list
 * and dialogs report back through callbacks. Joining or creating a team calls `refreshTeams`, so
 * that the page can follow from the queries. The body waits for both the teams and their trust
 * data, while the hint above it doesn't.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { ListRow } from '../../../kit/screens/ListRow.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { useVaults } from '../../../state/entities.ts'
import { TEAMS_OPEN_STALE_MS, useAccountStatus, useTeams } from '../../../state/queries.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import { errorIf, validateName } from '../../../validation/fields.ts'
import { InviteLinkField } from '../sign-in-fields.tsx'
import type { SubPageProps } from '../sub-page.ts'
import { inviteToken } from './invite-token.ts'
import { PendingOwnerBanner } from './ownership/TransferOwnership.tsx'
import { useTeamTrust, refreshTeams, useServerMail } from './team-queries.ts'
import { TeamDetails } from './TeamDetails.tsx'
import { OwnerBadge, TeamSummary } from './TeamSummary.tsx'
import { PendingTrust } from './trust/PendingTrust.tsx'
import { RemovalButton, TrustNotice } from './trust/trust-controls.tsx'

const ROW_HEIGHT = 52

/** The account's teams, their open questions, and the details of one team. */
export function TeamsSection({ teamId }: Pick<SubPageProps, 'teamId'>) {
  const { t } = useTranslation('account')
  const teams = useTeams(TEAMS_OPEN_STALE_MS)
  const trust = useTeamTrust()
  // The vaults don't hold up the page. An empty list stands in until they are loaded.
  const vaults = useVaults().data ?? []
  // Null as long as no user is known. The filter for ownership offers checks this first, since a
  // null id would otherwise match a `pendingOwnerId` of null.
  const meId = useAccountStatus().data?.user?.id ?? null
  // The prop only sets the first choice; later changes to it have no effect here.
  const [chosenId, setChosenId] = useState(teamId)
  const [dialog, setDialog] = useState<'join' | 'new'>()
  const close = () => setDialog(undefined)

  // Both buttons are built ahead because they have two possible places: the top row, or the empty
  // state.
  const join = <Button onClick={() => setDialog('join')}>{t('teams.joinTeam')}</Button>
  const create = (
    <Button variant="primary" onClick={() => setDialog('new')}>
      {t('teams.create')}
    </Button>
  )

  function body() {
    // `isLoadingError` is true only when the first load failed, so a failed refetch leaves the
    // loaded page in place. If both queries failed, the error of the teams is shown and a retry
    // repeats that query alone.
    const failed = [teams, trust].find(({ isLoadingError }) => isLoadingError)
    if (failed) return <LoadFailure error={failed.error} onRetry={failed.refetch} />
    // Without the trust data, a team would show controls that signed policies have replaced.
    if (!teams.data || !trust.data) return <ListSkeleton rowHeight={ROW_HEIGHT} />
    // The chosen id may match no loaded team, for example just after creating one, before the new
    // list has arrived. The first team stands in until then. The result is undefined only if the
    // list is empty.
    const team = teams.data.find(({ id }) => id === chosenId) ?? teams.data[0]
    const hasChoice = teams.data.length > 1
    // `TeamDetails` is keyed by the team's id, so choosing another team mounts it anew and no
    // local state passes from one team to the next.
    return (
      <>
        <PendingTrust teams={teams.data} views={trust.data} />
        <GoneTeams views={trust.data} />
        {teams.data
          .filter(({ pendingOwnerId }) => meId !== null && pendingOwnerId === meId)
          .map((offered) => (
            <PendingOwnerBanner key={offered.id} team={offered} />
          ))}
        {hasChoice && <TeamList teams={teams.data} vaults={vaults} meId={meId} chosen={team} onChoose={setChosenId} />}
        {team ? (
          <TeamDetails
            key={team.id}
            isListed={hasChoice}
            team={team}
            vaults={vaults.filter((vault) => vault.teamId === team.id)}
            meId={meId}
            view={trust.data.find((view) => view.teamId === team.id)}
          />
        ) : (
          <EmptyState
            title={t('teams.emptyTitle')}
            description={t('teams.emptyDescription')}
            action={
              <>
                {create}
                {join}
              </>
            }
          />
        )}
      </>
    )
  }

  // While the teams are loading, their length is undefined and not 0, so the buttons stand in the
  // top row. For an empty list they are left to the empty state in `body`, and so don't appear
  // twice.
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <p className="min-w-60 flex-1 text-muted">{t('teams.hint')}</p>
        {teams.data?.length !== 0 && (
          <>
            {join}
            {create}
          </>
        )}
      </div>
      {body()}
      {dialog === 'join' && <JoinTeamDialog onClose={close} />}
      {dialog === 'new' && <NewTeamDialog onClose={close} onCreated={setChosenId} />}
    </>
  )
}

interface TeamListProps {
  teams: readonly TeamView[]
  /** The vaults of all teams. */
  vaults: readonly Vault[]
  meId: string | null
  chosen: TeamView | undefined
  onChoose: (teamId: string) => void
}

/**
 * `vaults` covers all teams, so each row counts its own. The selected row is found by object
 * identity, which works because `chosen` was picked from this same array.
 */
function TeamList({ teams, vaults, meId, chosen, onChoose }: TeamListProps) {
  const { t } = useTranslation('account')
  return (
    <ul aria-label={t('teams.title')} className="flex flex-col gap-1.5">
      {teams.map((team) => (
        <li key={team.id}>
          <ListRow
            density="dense"
            title={team.name}
            badge={team.ownerId === meId && <OwnerBadge />}
            subtitle={<TeamSummary team={team} vaultCount={vaults.filter(({ teamId }) => teamId === team.id).length} />}
            selected={team === chosen}
            onSelect={() => onChoose(team.id)}
          />
        </li>
      ))}
    </ul>
  )
}

function JoinTeamDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const isMailed = useServerMail()
  const form = useForm({
    values: { link: '' },
    // An empty token means that the text holds no usable invitation. The submit below applies
    // `inviteToken` to the same text, so it sends what was checked here.
    validate: ({ link }) => errorTexts({ link: errorIf(inviteToken(link) === '', 'forms:errors.inviteRequired') }),
    async submit({ link }) {
      // If the call rejects, the lines after it don't run: no success message appears and the
      // dialog isn't closed.
      const team = await invoke('teams.accept', { token: inviteToken(link) })
      toast({ title: t('teams.joined', { team: team.name }), variant: 'success' })
      refreshTeams()
      onClose()
    },
  })
  return (
    <FormDialog
      open
      title={t('teams.joinTitle')}
      description={isMailed && t('teams.joinBody')}
      submitLabel={t('teams.join')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <InviteLinkField {...form.field('link')} />
    </FormDialog>
  )
}

interface NewTeamDialogProps {
  onClose: () => void
  onCreated: (teamId: string) => void
}

function NewTeamDialog({ onClose, onCreated }: NewTeamDialogProps) {
  const { t } = useTranslation('account')
  const form = useForm({
    values: { name: '' },
    validate: ({ name }) => errorTexts({ name: validateName(name, 'forms:errors.teamNameRequired') }),
    async submit({ name }) {
      const { id } = await invoke('teams.create', { name: name.trim() })
      // The refresh isn't awaited, so the new id can be chosen before the list contains its team.
      refreshTeams()
      onCreated(id)
      onClose()
    },
  })
  return (
    <FormDialog open title={t('teams.create')} submitLabel={t('teams.create')} onOpenChange={onClose} {...form.dialog}>
      <TextField autoFocus required label={t('teams.newTeamName')} help="teams.name" {...form.field('name')} />
    </FormDialog>
  )
}

/** Teams that the server no longer lists, but whose data is still on this device. */
function GoneTeams({ views }: { views: readonly TeamTrustView[] }) {
  return views.filter(({ gone }) => gone).map((view) => <GoneTeam key={view.teamId} view={view} />)
}

/**
 * `lost` selects a different title and text, while the action stays the same. A view without a
 * name gets a general phrase, and one without savable vaults passes an empty backup list.
 */
function GoneTeam({ view: { teamId, name, lost, savableVaults = [] } }: { view: TeamTrustView }) {
  const { t } = useTranslation('account')
  const team = name ?? t('trust.unnamedTeam')
  return (
    <TrustNotice
      tone="warning"
      title={t(lost ? 'trust.lostTitle' : 'trust.goneTitle', { team })}
      actions={
        <RemovalButton
          label={t('trust.forgetTeam')}
          question={{ title: t('trust.forgetTitle', { team }), description: t('trust.forgetBody') }}
          backup={{ name: team, vaultIds: savableVaults }}
          done={t('trust.teamForgotten', { team })}
          request={() => invoke('teams.forget', { teamId })}
        />
      }
    >
      <p>{t(lost ? 'trust.lostBody' : 'trust.goneBody')}</p>
    </TrustNotice>
  )
}
