/*
 * Explains below a control that a team's policy locks it or suggests its value, with reason,
 * enforcement and scope in a part that can be unfolded. `managedSetting` turns a `PolicyBlock`
 * into the item that `PolicyLock` displays.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AppliedPolicyMode, PolicyEnforcement, PolicyScopeKind } from '#core-model/policy/policy-catalogue'
import type { PolicyBlock } from '#core-model/policy/policy-block'
import { Button } from '../controls/Button.tsx'
import { DAY_AND_TIME, formatDate } from '../../format/dates.ts'
import { ChevronIcon, LockIcon } from '../icons.tsx'

export interface PolicyLockItem {
  teamName: string
  mode: AppliedPolicyMode
  enforcement: PolicyEnforcement
  scope: PolicyScopeKind
  reason?: string
  /**
   * A time for `formatDate`. Its warning stays visible even while the details are folded.
   */
  stricterUntil?: number
}

/**
 * A block without a mode counts as locked, and one without a team name gets an empty name.
 * Enforcement and scope are fixed here, and `stricterUntil` is left out, so no such warning
 * appears.
 */
export function managedSetting({ teamName, mode = 'locked', reason }: PolicyBlock): PolicyLockItem {
  return { teamName: teamName ?? '', mode, enforcement: 'APP', scope: 'team-data', reason }
}

/** Shown below a control that a team's policy restricts. */
export function PolicyLock({ item }: { item: PolicyLockItem }) {
  // Any mode but "locked" is worded as a suggestion and has no lock icon. `enforcement` and
  // `scope` become part of translation keys, so "APP" looks up `enforcement.APP`, and a new value
  // needs its own text.
  const { teamName, mode, enforcement, scope, reason, stricterUntil } = item
  const { t } = useTranslation('teamPolicy')
  // The details stay in the document while folded, so `aria-controls` always points to an existing
  // element.
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  return (
    <div role="note" data-mode={mode} className="flex flex-col gap-1 text-sm text-muted">
      <div className="flex flex-wrap items-center gap-x-1.5">
        {mode === 'locked' && <LockIcon className="size-3" />}
        <span className="mr-1">{t(mode === 'locked' ? 'lock.managedBy' : 'lock.suggestedBy', { team: teamName })}</span>
        <Button
          variant="link"
          size="inline"
          className="-my-1.5"
          aria-expanded={isOpen}
          aria-controls={id}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronIcon direction={isOpen ? 'down' : 'right'} className="-mr-1 size-3" />
          {t('lock.details')}
        </Button>
      </div>
      {stricterUntil !== undefined && (
        <p className="text-warning">{t('lock.stricterUntil', { when: formatDate(stricterUntil, DAY_AND_TIME) })}</p>
      )}
      <div id={id} hidden={!isOpen} className="flex flex-col gap-0.5 pl-4.5">
        {reason && <p className="wrap-anywhere whitespace-pre-wrap">{t('lock.reason', { reason })}</p>}
        <p>{t(`enforcement.${enforcement}`)}</p>
        <p>{t('lock.scope', { scope: t(`scope.${scope}`) })}</p>
      </div>
    </div>
  )
}
