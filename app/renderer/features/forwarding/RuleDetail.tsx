/*
 * Shows the detail panel of one rule: its title and badges, its actions, the live controls, and
 * its facts, ending with a matching ssh command. RuleDetail works from the row and from the route
 * given by useSshRoute, while RuleControls reads the live state through useRuleState. Start, stop
 * and restart go up to the parent through callbacks; the connection test runs here and its result
 * stays in the panel.
 */
import { useMutation } from '@tanstack/react-query'
import type { TFunction } from 'i18next'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FwdStatus, FwdTestResult } from '#contract/ipc/views/forwards'
import { messageOf } from '#core-model/errors'
import { destinationOn, listeningEnd, ruleMapping } from '../../format/forwards.ts'
import { invoke } from '../../bridge.ts'
import { errorText } from '../../format/connect.ts'
import { agoParts } from '../../format/host-display.ts'
import { ruleToSshCommand } from '../../format/ssh-text.ts'
import { showHost } from '../../frame/show-host.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { Fact } from '../../kit/display/Fact.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { StateDot } from '../../kit/display/StateDot.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { ChevronIcon } from '../../kit/icons.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { Menu } from '../../kit/layers/Menu.tsx'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { useSshRoute } from '../../state/queries.ts'
import { openUrl } from './actions.ts'
import { browserUrls, ruleName } from './present.ts'
import { type RuleRow, useRuleState } from './rows.ts'

/**
 * The callbacks carry no rule, so the parent must bind onToggle and onRestart to the same rule
 * that it passes in row.
 */
export interface RuleDetailProps {
  row: RuleRow
  actions: readonly ActionEntry[]
  onToggle: () => void
  onRestart: () => void
  onBack: () => void
}

export function RuleDetail({ row, actions, onToggle, onRestart, onBack }: RuleDetailProps) {
  const { t } = useTranslation('forwarding')
  const { rule, host, hostName, viewOnly } = row
  const name = ruleName(t, rule)
  // Without a route the command still needs a target, so it falls back to the address of the host,
  // or to the hostId of the rule when the host is unknown. A rule with hostId h1 and no host thus
  // gets h1 as its address. The fallback has no jump, so jump is undefined there.
  const { target, jump } = useSshRoute(host) ?? { target: { address: host?.address ?? rule.hostId } }
  // An unknown host gets plain text instead of a link, since there is no record to show. For a
  // remote rule the listening end is on the host, which changes its label. A dynamic rule has no
  // destination fact, because each connection through it names its own destination.
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle
        title={name}
        badges={
          <>
            <Badge>{t(`kind.${rule.kind}`)}</Badge>
            <VaultBadge vaultId={rule.vaultId} always />
          </>
        }
      >
        <p className="font-mono text-sm wrap-anywhere select-text">{ruleMapping(t, rule, hostName)}</p>
        <HelpText>{t(`kindDescription.${rule.kind}`)}</HelpText>
      </DetailTitle>
      <DetailActions actions={actions} />
      {viewOnly && <ViewOnlyNotice />}
      <RuleControls row={row} onToggle={onToggle} onRestart={onRestart} />
      <dl className="flex flex-col gap-4">
        <Fact label={t('review.host')}>
          {host ? (
            <Button variant="link" size="inline" className="max-w-full" onClick={() => showHost(host.id)}>
              <span className="truncate">{hostName}</span>
            </Button>
          ) : (
            t('unknownHost')
          )}
        </Fact>
        <Fact label={t(rule.kind === 'remote' ? 'detail.listensOnHost' : 'review.bind')}>
          {listeningEnd(t, rule, hostName)}
        </Fact>
        {rule.kind !== 'dynamic' && <Fact label={t('review.destination')}>{destinationOn(t, rule, hostName)}</Fact>}
        <Fact label={t('autoStart.label')}>{t(`autoStart.${rule.autoStart}`)}</Fact>
        <Fact label={t('detail.command')}>
          <div className="flex flex-col gap-1.5">
            <HelpText>{t('detail.commandHint')}</HelpText>
            <CodeBlock>{ruleToSshCommand(rule, target, jump)}</CodeBlock>
          </div>
        </Fact>
      </dl>
    </DetailFrame>
  )
}

/**
 * Ties the units of agoParts to translation keys. A unit that agoParts gains later needs an entry
 * here, or LastError has no key to translate.
 */
const AGO_KEYS = {
  now: 'status.agoNow',
  minutes: 'status.agoMinutes',
  hours: 'status.agoHours',
  days: 'status.agoDays',
} as const

/** The live state of a rule, with the buttons to control its forward. */
function RuleControls({ row, onToggle, onRestart }: Pick<RuleDetailProps, 'row' | 'onToggle' | 'onRestart'>) {
  const { t } = useTranslation('forwarding')
  const { rule } = row
  // The status is the raw record and may be undefined, while state is what the panel acts on. The
  // two can differ: state may be 'reconnecting' when the status is not, and the hint below then
  // changes from retryHint to reconnectingHint.
  const { status, state, isRunning, dot, problem } = useRuleState(row)
  const urls = browserUrls(rule, status)
  // The catch turns a rejected call into a 'failed' result, so the mutation settles with data and
  // the message appears in the same line as other outcomes. The mutation clears its data when a
  // new test starts, so an old result is not shown as the new one.
  const test = useMutation({
    mutationFn: () =>
      invoke('fwd.test', { ruleId: rule.id }).catch((error: unknown): FwdTestResult => ({
        result: 'failed',
        message: messageOf(error),
      })),
  })

  /** An earlier test result does not apply to the next run. */
  const forNextRun = (change: () => void) => () => {
    // The reset comes before the change and puts the mutation back to idle, which hides the result
    // line. It also detaches this component from a test still in flight, so a late answer from the
    // old run does not appear beside the new one.
    test.reset()
    change()
  }

  // Restart is offered just while the status is marked outdated, next to the start or stop button.
  // The test button needs the state 'active'. The last error is left out in the state 'error', and
  // the result line appears as soon as the mutation leaves idle, first with the running text and
  // then with the outcome.
  return (
    <section aria-label={t('detail.state')} className="flex flex-col gap-2.5 rounded-lg border bg-surface p-3">
      <div role="status">
        <StateDot {...dot} />
      </div>
      {problem && <ErrorText small>{problem}</ErrorText>}
      {state === 'active' && <HelpText>{t('status.activeHint')}</HelpText>}
      {state === 'reconnecting' && (
        <HelpText>{t(status?.state === 'reconnecting' ? 'status.retryHint' : 'status.reconnectingHint')}</HelpText>
      )}
      {status?.lastError && state !== 'error' && <LastError key={status.lastError.at} {...status.lastError} />}
      <div className="flex flex-wrap gap-2">
        <Button variant={isRunning ? 'secondary' : 'primary'} onClick={forNextRun(onToggle)}>
          {t(isRunning ? 'actions.stop' : 'actions.start')}
        </Button>
        {status?.outdated && (
          <Button variant="primary" onClick={forNextRun(onRestart)}>
            {t('actions.restart')}
          </Button>
        )}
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
  // The lazy initialiser fixes the age at mount, so later renders of the panel leave the text
  // unchanged. The age is renewed through the key that RuleControls sets from the time of the
  // error: a new time means a new mount.
  const [{ unit, count }] = useState(() => agoParts(at, Date.now()))
  return <HelpText>{t('status.lastError', { ago: t(AGO_KEYS[unit], { count }), message: errorText(error) })}</HelpText>
}

/**
 * Missing data means a running test, because the caller renders this text just after the mutation
 * has left idle. Results with extra data are handled by name, and the rest read a key built from
 * the result, such as test.open.
 */
function testText(t: TFunction<'forwarding'>, outcome: FwdTestResult | undefined): string {
  if (!outcome) return t('test.running')
  if (outcome.result === 'reached') return t('test.reached', { ms: outcome.ms })
  return outcome.result === 'failed' ? t('test.failed', { message: outcome.message }) : t(`test.${outcome.result}`)
}

/**
 * Muted while the test runs, normal for reached and open, and danger for any other result,
 * including those added later.
 */
function testTone(outcome: FwdTestResult | undefined): string {
  if (!outcome) return 'text-muted'
  return outcome.result === 'reached' || outcome.result === 'open' ? 'text-text' : 'text-danger'
}
