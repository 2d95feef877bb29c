/*
 * Turns the flags and lists of a team's trust view into a stack of notices, several of which can
 * show at once. Some are for the owner alone, such as the one on bad envelopes, whose button opens
 * the dialog that rotates a vault's key. The notices on deleted vaults and on a full chain are
 * separate components that receive the same view.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { nameOf } from '../teams/member-name.ts'
import { DeletedVaults } from '../trust/DeletedVaults.tsx'
import { RotateDialog } from '../trust/RotateDialog.tsx'
import { TeamChainNotice } from './TeamChainNotice.tsx'

interface NamedVault {
  id: string
  name: string
}

export interface TeamGatesProps {
  team: TeamView
  view: TeamTrustView | undefined
  vaults: readonly NamedVault[]
}

/** Explains why this device does not use the team yet, and offers the next steps. */
export function TeamGates({ team, view, vaults }: TeamGatesProps) {
  const { t } = useTranslation('teamPolicy')
  // The vault whose dialog is open, or undefined while it is closed. Keeping the vault here,
  // outside the list, means the dialog does not depend on its list entry still being there.
  const [rotating, setRotating] = useState<NamedVault>()
  // Covers a missing view as well as other versions, so the code below can rely on a view of
  // version 3.
  if (view?.version !== 3) return null

  // The lists may be absent, which counts as empty. One vault can occur several times among the
  // bad envelopes, so those entries are keyed by vault, `k` and sender together.
  const { mine, badEnvelopes = [], keyMissing = [], sizeWarning } = view
  // The view can name a vault that is not in `vaults`. Such a vault is still listed, under a
  // general name, but gets no button to rotate it, because the dialog needs the vault itself.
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
