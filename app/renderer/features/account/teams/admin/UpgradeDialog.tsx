/*
 * Asks the main side what stands in the way of upgrading a team, shows the findings, and sends the
 * upgrade once nothing blocks it. The preflight query waits for the signed epoch, and its result
 * decides both what is displayed and whether the submit button works. The form holds the two
 * decisions the person makes: who signs changes, and whether lost key versions are closed. A
 * successful upgrade refreshes the team queries and then closes the dialog.
 */
import { useQuery } from '@tanstack/react-query'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamUpgradePreflightView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { SegmentedControl } from '../../../../kit/controls/SegmentedControl.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { refreshTeams, useSignedEpoch } from '../team-queries.ts'

/** The values of the signed statement for who signs changes. */
const SIGNING = { delegated: 2, ownerOnly: 1 } as const

/** Upgrades a team's signed member list to the format with roles and policies, permanently. */
export function UpgradeDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation('teamPolicy')
  const id = useId()
  const teamId = team.id
  // Undefined until the epoch is known. The preflight below stays disabled until then, and the
  // skeleton is shown because a disabled query without data counts as pending.
  const epoch = useSignedEpoch(teamId)
  // The epoch is part of the key, so a newly signed state leads to a new preflight instead of
  // findings about the old one.
  const preflight = useQuery({
    // Not below "teams", which every sync invalidates: this query reads every key of the team.
    queryKey: ['teamUpgrade', teamId, epoch],
    queryFn: () => invoke('teams.upgrade.preflight', { teamId }),
    enabled: epoch !== undefined,
    // Fetched again each time the dialog opens.
    gcTime: 0,
  })
  const form = useForm({
    values: { signing: 'delegated' as keyof typeof SIGNING, closeLost: false },
    // If the upgrade is refused, the rejection skips the refresh and the close, so the dialog
    // stays open. The policy list is sent empty, so the upgrade itself sets no policies.
    async submit({ signing, closeLost }) {
      await invoke('teams.upgrade', { teamId, authz: SIGNING[signing], closeLost, policy: [] })
      refreshTeams()
      onClose()
    },
  })
  const { signing, closeLost } = form.values
  const { data } = preflight
  // Size and server support cannot be overridden here, while lost versions can be accepted. With
  // one lost version the button stays disabled until closeLost is ticked; with none the tick is
  // not needed. Devices that do not report support are left out on purpose of this condition and
  // merely shown as a warning.
  const isReady =
    data !== undefined && data.withinCap && data.server.v3 && (closeLost || data.lostVersions.length === 0)

  return (
    <FormDialog
      open
      size="lg"
      title={t('upgrade.title', { team: team.name })}
      description={t('upgrade.body')}
      submitLabel={t('upgrade.confirm')}
      submitDisabled={!isReady}
      onOpenChange={onClose}
      {...form.dialog}
    >
      {preflight.isPending && <ListSkeleton rowHeight={36} className="h-36" />}
      {preflight.error && <ErrorText>{preflight.error.message}</ErrorText>}
      {data && (
        <>
          <Findings
            preflight={data}
            closeLost={closeLost}
            onCloseLost={(isClosed) => form.change({ closeLost: isClosed })}
          />
          <div {...helpScope} className="flex flex-col gap-1.5">
            <span id={id} className="flex items-center gap-1 text-sm font-medium">
              {t('upgrade.signing')}
              <InfoTip help="teamAdmin.signing" />
            </span>
            <SegmentedControl
              aria-labelledby={id}
              value={signing}
              options={[
                { value: 'delegated', label: t('upgrade.delegated') },
                { value: 'ownerOnly', label: t('upgrade.ownerOnly') },
              ]}
              onChange={(value) => form.change({ signing: value })}
            />
            <HelpText>{t(`upgrade.${signing}Hint`)}</HelpText>
          </div>
        </>
      )}
    </FormDialog>
  )
}

/**
 * The findings hold no state of their own. The tick for lost versions lives in the dialog's form,
 * where it also decides whether the upgrade can be submitted.
 */
interface FindingsProps {
  preflight: TeamUpgradePreflightView
  closeLost: boolean
  onCloseLost: (closeLost: boolean) => void
}

/** What prevents the upgrade or needs a decision. */
function Findings({ preflight, closeLost, onCloseLost }: FindingsProps) {
  const { t } = useTranslation('teamPolicy')
  // The two danger notices match conditions that keep the button disabled. The lost versions need
  // the tick, and the device list is information that asks for no decision.
  const { server, withinCap, lostVersions, devicesNotReportingE1: devices } = preflight
  return (
    <>
      {!server.v3 && <Notice tone="danger">{t('upgrade.serverOld')}</Notice>}
      {!withinCap && <Notice tone="danger">{t('upgrade.tooLarge')}</Notice>}
      {lostVersions.length > 0 && (
        <Notice tone="warning" title={t('upgrade.lostTitle', { count: lostVersions.length })}>
          <p className="mb-1.5">{t('upgrade.lostBody')}</p>
          <Checkbox
            label={t('upgrade.closeLost')}
            help="teamAdmin.closeLost"
            checked={closeLost}
            onCheckedChange={onCloseLost}
          />
        </Notice>
      )}
      {devices.length > 0 && (
        <Notice tone="warning" title={t('upgrade.devicesTitle')}>
          <p>{t('upgrade.devicesBody')}</p>
          <ul className="list-disc pl-5">
            {devices.map(({ deviceId, name, appVersion: version }) => (
              <li key={deviceId}>{version === null ? name : t('upgrade.deviceVersion', { name, version })}</li>
            ))}
          </ul>
        </Notice>
      )}
    </>
  )
}
