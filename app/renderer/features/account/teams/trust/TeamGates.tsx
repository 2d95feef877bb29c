/*
 * Renders the notices of a version 3 team, and nothing for other versions. Each notice depends on
 * its own part of the view, so several can show at once. The button beside a bad envelope stores
 * that vault in state, which opens RotateDialog with closesCurrent set. The notice about the
 * team's chain fetches its own status, appears once a limit of the tail is reached, and fetches
 * again after a checkpoint attempt that did not throw.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamChainStatus } from '#contract/api/team-chain'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { nameOf } from '../team.ts'
import { DeletedVaults } from './DeletedVaults.tsx'
import { RotateDialog } from './RotateDialog.tsx'

interface NamedVault {
  id: string
  name: string
}

interface TeamGatesProps {
  team: TeamView
  view: TeamTrustView | undefined
  vaults: readonly NamedVault[]
}

/** Explains why this device does not use the team yet, and offers the next steps. */
export function TeamGates({ team, view, vaults }: TeamGatesProps) {
  const { t } = useTranslation('teamPolicy')
  // The vault whose rotation dialog is open; undefined means closed. Closing resets it, which
  // unmounts the dialog and drops its state.
  const [rotating, setRotating] = useState<NamedVault>()
  // Also covers a view that has not loaded. The hooks stand above this return because React needs
  // them to run in the same order on every render.
  if (view?.version !== 3) return null

  // The defaults let the length checks below work when a list is absent. Bad envelopes and the
  // size warning are shown to the owner alone, missing keys to everyone.
  const { mine, badEnvelopes = [], keyMissing = [], sizeWarning } = view
  // Undefined for a vault that is not in the list passed in. Its row then uses the fallback name
  // and has no rotate button, since the dialog needs both an id and a name.
  const vaultOf = (vaultId: string) => vaults.find(({ id }) => id === vaultId)
  const vaultName = (vaultId: string): string => vaultOf(vaultId)?.name ?? t('gates.unnamedVault')
  return (
    <>
      {view.updateRequired && (
        <Notice tone="danger" title={t('gates.updateTitle')}>
          {t('gates.updateBody')}
        </Notice>
      )}
      {view.splitView && (
        <Notice tone="danger" title={t('gates.splitTitle')}>
          {t('gates.splitBody')}
        </Notice>
      )}
      {view.behind && (
        <Notice tone="warning" title={t('gates.behindTitle')}>
          {t('gates.behindBody')}
        </Notice>
      )}
      {mine && badEnvelopes.length > 0 && (
        <Notice tone="danger" title={t('gates.badEnvelopeTitle')}>
          <ul className="flex flex-col gap-1.5">
            {badEnvelopes.map(({ vaultId, k, senderId }) => (
              <li key={`${vaultId} ${k} ${senderId}`} className="flex flex-wrap items-center gap-x-3 gap-y-1">
                <span className="min-w-40 flex-1">
                  {t('gates.badEnvelope', { sender: nameOf(team, senderId), vault: vaultName(vaultId) })}
                </span>
                {vaultOf(vaultId) && (
                  <Button size="sm" variant="primary" onClick={() => setRotating(vaultOf(vaultId))}>
                    {t('gates.rotateNow')}
                  </Button>
                )}
              </li>
            ))}
          </ul>
        </Notice>
      )}
      {mine && sizeWarning && (
        <Notice tone="warning" title={t('gates.sizeTitle')}>
          {t(sizeWarning.cause === 'deletedVaults' ? 'gates.sizeDeleted' : 'gates.sizeBody', {
            percent: sizeWarning.percent,
          })}
        </Notice>
      )}
      {keyMissing.length > 0 && (
        <Notice tone="warning" title={t('gates.keyMissingTitle')}>
          <p>{t('gates.keyMissingBody')}</p>
          <ul className="list-disc pl-5">
            {keyMissing.map(({ vaultId }) => (
              <li key={vaultId}>{vaultName(vaultId)}</li>
            ))}
          </ul>
        </Notice>
      )}
      <DeletedVaults team={team} view={view} />
      <TeamChainNotice team={team} view={view} />
      {rotating && <RotateDialog team={team} vault={rotating} closesCurrent onClose={() => setRotating(undefined)} />}
    </>
  )
}

/** Tells those who sign changes that the team accepts no more until the owner's next checkpoint. */
function TeamChainNotice({ team, view }: { team: TeamView; view: TeamTrustView }) {
  const { t } = useTranslation('teamPolicy')
  const teamId = team.id
  // Runs for the owner and for signers. For others the query is disabled, so without cached data
  // the notice stays hidden.
  const chain = useQuery({
    queryKey: ['teams', 'chain', teamId],
    queryFn: () => invoke('teams.chain', { teamId }),
    enabled: view.mine || view.signer === true,
  })
  const checkpoint = useSubmit(true, () =>
    attempt(async () => {
      // The call can resolve to false without throwing, which gives an error toast but still
      // refetches. If it throws, both the toast and the refetch here are skipped.
      const isSigned = await invoke('teams.checkpoint', { teamId })
      toast({
        title: t(isSigned ? 'chain.checkpointed' : 'chain.notCheckpointed'),
        variant: isSigned ? 'success' : 'error',
      })
      // Brings the new tail: once it is below every limit, isFull turns false and the notice
      // disappears by itself.
      await chain.refetch()
    }),
  )
  // Data is also absent while the first fetch is running, so nothing flashes up before the status
  // is known.
  if (!chain.data || !isFull(chain.data.tail)) return null

  // A signer who is not the owner gets no button, just the name of the person to wait for.
  if (!view.mine) {
    const owner = nameOf(team, view.ownerId)
    return (
      <Notice tone="warning" title={t('chain.waitingTitle', { owner })}>
        {t('chain.waitingBody', { owner })}
      </Notice>
    )
  }
  // Largest share first, without those who signed nothing in the tail: counts of 0, 3 and 5 become
  // 5 and 3.
  const signers = chain.data.signers
    .filter(({ tailStatements }) => tailStatements > 0)
    .toSorted((a, b) => b.tailStatements - a.tailStatements)
  // Named after the placeholder in the translated text, to which it is passed by shorthand.
  const of = chain.data.tail.statements
  return (
    <Notice
      tone="warning"
      title={t('chain.fullTitle')}
      action={
        <Button
          size="sm"
          variant="primary"
          busy={checkpoint.isBusy}
          disabled={view.updateRequired}
          onClick={() => checkpoint.submit()}
        >
          {t('chain.checkpoint')}
        </Button>
      }
    >
      <p>{t('chain.fullBody')}</p>
      <ul className="list-disc pl-5">
        {signers.map(({ userId, tailStatements }) => (
          <li key={userId}>{t('chain.signed', { name: nameOf(team, userId), n: tailStatements, of })}</li>
        ))}
      </ul>
    </Notice>
  )
}

/**
 * Reaching one limit is enough, and equality counts. With maxStatements at 100, a tail of 100
 * statements is full however few bytes it has, while 99 is full only if one of the byte limits is
 * reached.
 */
const isFull = (tail: TeamChainStatus['tail']): boolean =>
  tail.statements >= tail.maxStatements ||
  tail.patchBytes >= tail.maxPatchBytes ||
  tail.rebuiltBytes >= tail.maxRebuiltBytes
