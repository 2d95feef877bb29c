/*
 * Stacks the sections of one team's page: the trust notice, gates, members and vaults, then a last
 * part that depends on who is looking. Ownership is worked out once, by comparing the team's owner
 * id with `meId`, and decides which of the last two sections can appear. The owner gets the
 * settings. Another member gets the audit export if `mayChange` allows it, so the two never stand
 * on the page together.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { TeamGates } from '../admin/TeamGates.tsx'
import { AuditExportDialog } from '../oversight/AuditExportDialog.tsx'
import { TeamTrustNotice } from '../trust/TeamTrustNotice.tsx'
import { TeamMembers } from './members/TeamMembers.tsx'
import { OwnerSettings } from './OwnerSettings.tsx'
import { mayChange } from './rights.ts'
import type { TeamProps } from './team-props.ts'
import { TeamVaults } from './vaults/TeamVaults.tsx'

export function TeamOverview({ team, vaults, meId, view }: TeamProps) {
  const isOwner = team.ownerId === meId
  // Owners find the log in their settings.
  const mayExportAudit = !isOwner && mayChange(view, isOwner, 'audit.export')
  return (
    <div className="flex flex-col gap-5">
      <TeamTrustNotice team={team} view={view} vaults={vaults} />
      <TeamGates team={team} view={view} vaults={vaults} />
      <TeamMembers team={team} meId={meId} view={view} />
      <TeamVaults team={team} vaults={vaults} isOwner={isOwner} view={view} />
      {mayExportAudit && <AuditExport team={team} />}
      {isOwner && <OwnerSettings team={team} vaults={vaults} view={view} />}
    </div>
  )
}

/**
 * The dialog is mounted only while `isOpen` is true, so each opening starts with fresh state
 * inside it.
 */
function AuditExport({ team }: Pick<TeamProps, 'team'>) {
  const { t } = useTranslation('account')
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <SectionHeader
        title={t('audit.title')}
        action={
          <Button size="sm" onClick={() => setOpen(true)}>
            {t('auditExport.open')}
          </Button>
        }
      />
      {isOpen && <AuditExportDialog team={team} onClose={() => setOpen(false)} />}
    </>
  )
}
