/*
 * Renders the control panel of one forwarding rule: its current state, any problem, and buttons to
 * start or stop it, test it and open its addresses in a browser. The live state comes from
 * useRuleState, and starting or stopping is left to the caller through onToggle. The outcome of
 * the last test is held in a mutation, which testText and testTone turn into a message and a
 * colour.
 */
import { useMutation } from '@tanstack/react-query'
import type { TFunction } from 'i18next'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FwdStatus, FwdTestResult } from '#contract/ipc/views/forwards'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { agoParts } from '../../format/host-display.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { StateDot } from '../../kit/display/StateDot.tsx'
import { ChevronIcon } from '../../kit/icons.tsx'
import { Menu } from '../../kit/layers/Menu.tsx'
import { openUrl } from './actions.ts'
import { browserUrls } from './present.ts'
import { type Rule, useRuleState } from './rows.ts'

/**
 * Maps the unit from agoParts to a translation key: unit hours with count 3 reads status.agoHours
 * with count 3.
 */
const AGO_KEYS = {
  now: 'status.agoNow',
  minutes: 'status.agoMinutes',
  hours: 'status.agoHours',
  days: 'status.agoDays',
} as const

/** The live state of a rule, with the buttons to control its forward. */
export function RuleControls({ rule, onToggle }: { rule: Rule; onToggle: () => void }) {
  const { t } = useTranslation('forwarding')
  const { status, state, isRunning, dot, problem } = useRuleState(rule)
  const urls = browserUrls(rule, status)
  // A rejected call becomes a result of 'failed', so a finished test has data even when the call
  // itself broke. That lets testText take missing data to mean that the test is still running.
  const test = useMutation({
    mutationFn: () =>
      invoke('fwd.test', { ruleId: rule.id }).catch((error: unknown): FwdTestResult => ({
        result: 'failed',
        message: messageOf(error),
      })),
  })

  function toggle() {
    // An earlier test result does not apply to the next run.
    test.reset()
    onToggle()
  }

  return (
    <section aria-label={t('detail.state')} className="flex flex-col gap-2.5 rounded-lg border bg-surface p-3">
      <StateDot {...dot} />
      {problem && <ErrorText small>{problem}</ErrorText>}
      {state === 'reconnecting' && (
        <HelpText>{t(status?.state === 'reconnecting' ? 'status.retryHint' : 'status.reconnectingHint')}</HelpText>
      )}
      {status?.lastError && state !== 'error' && <LastError key={status.lastError.at} {...status.lastError} />}
      <div className="flex flex-wrap gap-2">
        <Button variant={isRunning ? 'secondary' : 'primary'} onClick={toggle}>
          {t(isRunning ? 'actions.stop' : 'actions.start')}
        </Button>
        <Button disabled={state !== 'active'} busy={test.isPending} onClick={() => test.mutate()}>
          {t('test.action')}
        </Button>
        {urls.length > 0 && (
          <Menu
            items={urls.map((url) => ({ id: url, label: url, onSelect: () => openUrl(url) }))}
            trigger={
              <Button>
                {t('actions.openInBrowser')}
                <ChevronIcon direction="down" className="size-3.5" />
              </Button>
            }
          />
        )}
      </div>
      {!test.isIdle && (
        <p role="status" className={`text-sm ${testTone(test.data)}`}>
          {testText(t, test.data)}
        </p>
      )}
    </section>
  )
}

function LastError({ error, at }: NonNullable<FwdStatus['lastError']>) {
  const { t } = useTranslation('forwarding')
  // The age is worked out once per mount and does not tick. The parent keys this component by the
  // time of the error, so a newer error mounts it afresh with a new age.
  const [{ unit, count }] = useState(() => agoParts(at, Date.now()))
  return <HelpText>{t('status.lastError', { ago: t(AGO_KEYS[unit], { count }), message: error.message })}</HelpText>
}

/**
 * Each check narrows the union: reached carries ms and failed carries message. The other results
 * use a key built from their own name, so open reads test.open, and a new result needs a text of
 * that name.
 */
function testText(t: TFunction<'forwarding'>, outcome: FwdTestResult | undefined): string {
  if (!outcome) return t('test.running')
  if (outcome.result === 'reached') return t('test.reached', { ms: outcome.ms })
  return outcome.result === 'failed' ? t('test.failed', { message: outcome.message }) : t(`test.${outcome.result}`)
}

/**
 * Results other than reached and open get the danger colour, so a new kind of success must be
 * added here.
 */
function testTone(outcome: FwdTestResult | undefined): string {
  if (!outcome) return 'text-muted'
  return outcome.result === 'reached' || outcome.result === 'open' ? 'text-text' : 'text-danger'
}
