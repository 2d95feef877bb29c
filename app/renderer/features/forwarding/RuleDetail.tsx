import { useQuery } from '@tanstack/react-query'
import type { Ref } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { type SshTarget, ruleToSshCommand } from '../../format/ssh-text.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Fact } from '../../kit/display/Fact.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { detailTitleClass } from '../../kit/styles.ts'
import { requestIntent } from '../../state/intents.ts'
import type { RuleActions } from './actions.ts'
import { destination, listeningEnd, ruleMapping, ruleName, startsLine } from './present.ts'
import type { RuleRow } from './rows.ts'
import { RuleControls } from './RuleControls.tsx'

export interface RuleDetailProps {
  row: RuleRow
  actions: RuleActions
  onBack: () => void
  frameRef: Ref<HTMLElement>
}

export function RuleDetail({ row, actions, onBack, frameRef }: RuleDetailProps) {
  const { t } = useTranslation(['forwarding', 'common'])
  const { rule, host, viewOnly } = row
  const name = ruleName(t, rule)
  const target = useSshTarget(row)
  return (
    <DetailFrame label={name} onBack={onBack} frameRef={frameRef}>
      <div className="flex flex-col gap-1.5">
        <div className="flex items-center gap-2">
          <h2 className={detailTitleClass}>{name}</h2>
          <Badge>{t(`kind.${rule.kind}`)}</Badge>
        </div>
        <p className="font-mono text-sm wrap-anywhere select-text">{ruleMapping(t, rule, host?.label)}</p>
        <HelpText>{t(`kindDescription.${rule.kind}`)}</HelpText>
      </div>
      {viewOnly && <ViewOnlyNotice />}
      <RuleControls rule={rule} onToggle={() => actions.toggle(rule)} />
      <dl className="flex flex-col gap-4">
        <Fact label={t('review.host')}>
          {host ? (
            <Button variant="link" size="inline" className="max-w-full" onClick={() => showHost(host.id)}>
              <span className="truncate">{host.label}</span>
            </Button>
          ) : (
            t('unknownHost')
          )}
        </Fact>
        <Fact label={t(rule.kind === 'remote' ? 'detail.listensOnHost' : 'review.bind')}>
          {listeningEnd(t, rule, host?.label)}
        </Fact>
        {rule.kind !== 'dynamic' && <Fact label={t('review.destination')}>{destination(rule)}</Fact>}
        <Fact label={t('autoStart.label')}>{startsLine(t, rule, host?.label) ?? t('autoStart.none')}</Fact>
        <Fact label={t('detail.command')}>
          <div className="flex flex-col gap-1.5">
            <HelpText>{t('detail.commandHint')}</HelpText>
            <CodeBlock>{ruleToSshCommand(rule, target)}</CodeBlock>
          </div>
        </Fact>
      </dl>
      <div className="flex flex-wrap gap-2 border-t pt-4">
        <Button onClick={() => actions.edit(rule)}>{t(viewOnly ? 'actions.view' : 'actions.edit')}</Button>
        {!viewOnly && (
          <>
            <Button onClick={() => actions.duplicate(rule)}>{t('actions.duplicate')}</Button>
            <Button variant="caution" className="ml-auto" onClick={() => actions.remove([row])}>
              {t('common:actions.delete')}
            </Button>
          </>
        )}
      </div>
    </DetailFrame>
  )
}

function useSshTarget({ rule: { hostId }, host }: RuleRow): SshTarget {
  const { data } = useQuery({
    queryKey: ['hosts.resolve', hostId],
    queryFn: () => invoke('hosts.resolve', { hostId }),
    enabled: host !== undefined,
  })
  return { address: host?.address ?? hostId, port: data?.sshPort.value, username: data?.effectiveUsername.value }
}

function showHost(hostId: string): void {
  requestIntent('hosts', { select: hostId })
  navigateTo('hosts')
}
