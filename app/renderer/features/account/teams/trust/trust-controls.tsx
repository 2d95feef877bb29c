import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { VerifiedState, TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../../bridge.ts'
import { MISSING } from '../../../../format/dates.ts'
import { Button, type ButtonProps } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { Notice, type NoticeProps } from '../../../../kit/display/Notice.tsx'
import { Fields } from '../../../../kit/forms/Fields.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast, type ToastVariant } from '../../../../kit/layers/toast.ts'
import { useBackup } from '../ownership/backup.tsx'
import { useStepUp } from '../step-up.tsx'
import { refreshTeams } from '../team-queries.ts'
import { nameOf } from '../team.ts'

interface TrustNoticeProps extends Required<Pick<NoticeProps, 'tone' | 'title' | 'children'>> {
  actions?: ReactNode
}

/** A notice about a team in paragraphs, with buttons below. */
export function TrustNotice({ actions, children, ...notice }: TrustNoticeProps) {
  return (
    <Notice {...notice}>
      <div className="flex flex-col gap-1.5">{children}</div>
      {actions && <div className="mt-2 mb-1 flex flex-wrap gap-2">{actions}</div>}
    </Notice>
  )
}

interface TrustButtonProps extends TrustAction, Pick<ButtonProps, 'variant' | 'aria-describedby'> {
  label: string
}

export function TrustButton({ label, request, done, doneVariant, ...button }: TrustButtonProps) {
  const { submit, isBusy } = useTrustAction({ request, done, doneVariant })
  return (
    <Button size="sm" busy={isBusy} onClick={submit} {...button}>
      {label}
    </Button>
  )
}

/** Rejects the owner's new key. */
export function KeepOldKeyButton({ teamId, teamName }: { teamId: string; teamName: string }) {
  const { t } = useTranslation('account')
  return (
    <TrustButton
      label={t('trust.keepOldKey')}
      done={t('trust.keptOldKey', { team: teamName })}
      request={() => invoke('teams.keepOwnerKey', { teamId })}
    />
  )
}

interface RemovalButtonProps extends TrustAction {
  label: string
  /** Says what will be deleted, in case the server has merely lost it. */
  question: { title: string; description: string }
  /** The vaults that can be saved first, and the name of the file. */
  backup?: { name: string; vaultIds: readonly string[] }
  /** Shown below the question. */
  children?: ReactNode
  'aria-describedby'?: string
}

export function RemovalButton(props: RemovalButtonProps) {
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <Button size="sm" variant="caution" aria-describedby={props['aria-describedby']} onClick={() => setAsking(true)}>
        {props.label}
      </Button>
      {isAsking && <RemovalDialog {...props} onClose={() => setAsking(false)} />}
    </>
  )
}

const BADGES = {
  yes: { text: 'trust.verified', tone: 'primary' },
  no: { text: 'trust.notVerified', tone: 'neutral' },
  changed: { text: 'trust.changed', tone: 'warning' },
} as const

interface VerifiedBadgeProps {
  state: VerifiedState
  /** Whether a changed number blocks the action of the row. */
  isBlocking?: boolean
}

export function VerifiedBadge({ state, isBlocking = false }: VerifiedBadgeProps) {
  const { t } = useTranslation('account')
  const { text, tone } = BADGES[state]
  return <Badge tone={isBlocking && state === 'changed' ? 'danger' : tone}>{t(text)}</Badge>
}

export function SafetyNumber({ value }: { value: string | null | undefined }) {
  return <span className="font-mono whitespace-nowrap select-text">{value ?? MISSING}</span>
}

interface KeyConfirmedByProps {
  team: TeamView
  view: TeamTrustView | undefined
  userId: string
}

/** Warns about a member whose key was verified only by an admin. */
export function KeyConfirmedBy({ team, view, userId }: KeyConfirmedByProps) {
  const { t } = useTranslation('teamPolicy')
  const member = view?.members.find((candidate) => candidate.userId === userId)
  if (!member?.confirmedBy || member.confirmedBy === view?.ownerId || member.verified === 'yes') return null
  return <p className="text-sm text-warning">{t('gates.confirmedBy', { admin: nameOf(team, member.confirmedBy) })}</p>
}

function RemovalDialog({
  label,
  question,
  backup,
  children,
  onClose,
  ...action
}: RemovalButtonProps & { onClose: () => void }) {
  const { t } = useTranslation('account')
  const { section, isBusy: isSaving } = useBackup({
    name: backup?.name ?? '',
    vaultIds: backup?.vaultIds ?? [],
    title: t('trust.backupFirst'),
    description: t('trust.backupBody'),
  })
  const stepUp = useStepUp()
  const { submit, isBusy } = useTrustAction({
    ...action,
    async request() {
      // The server may have the vault after all, and then wants the person's identity confirmed.
      await stepUp.run(action.request)
      onClose()
    },
  })
  return (
    <>
      <ConfirmDialog
        open
        destructive
        {...question}
        confirmLabel={label}
        confirmDisabled={isSaving}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => !isBusy && onClose()}
      >
        {children}
        {section && (
          <Fields busy={isBusy} className="contents">
            {section}
          </Fields>
        )}
      </ConfirmDialog>
      {stepUp.dialog}
    </>
  )
}

interface TrustAction {
  request: () => Promise<unknown>
  /** The toast after success. */
  done: string
  doneVariant?: ToastVariant | undefined
}

/** Runs a request about a team's trust, and refreshes the teams on every screen. */
function useTrustAction({ request, done, doneVariant = 'success' }: TrustAction) {
  return useSubmit(true, async () => {
    if (await attempt(() => request())) toast({ title: done, variant: doneVariant })
    // Also after an error: what was shown may be outdated.
    refreshTeams()
  })
}
