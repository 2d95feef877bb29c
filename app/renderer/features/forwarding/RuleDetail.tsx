import { useTranslation } from 'react-i18next'
import { ruleToSshCommand } from '../../format/ssh-text.ts'
import { showHost } from '../../frame/show-host.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Fact } from '../../kit/display/Fact.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { useSshRoute } from '../../state/queries.ts'
import { destination, listeningEnd, ruleMapping, ruleName, startsLine } from './present.ts'
import type { RuleRow } from './rows.ts'
import { RuleControls } from './RuleControls.tsx'

export interface RuleDetailProps {
  row: RuleRow
  actions: readonly ActionEntry[]
  onToggle: () => void
  onBack: () => void
}

export function RuleDetail({ row, actions, onToggle, onBack }: RuleDetailProps) {
  const { t } = useTranslation('forwarding')
  const { rule, host, viewOnly } = row
  const name = ruleName(t, rule)
  const { target, jump } = useSshRoute(host) ?? { target: { address: host?.address ?? rule.hostId } }
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<Badge>{t(`kind.${rule.kind}`)}</Badge>}>
        <p className="font-mono text-sm wrap-anywhere select-text">{ruleMapping(t, rule, host?.label)}</p>
        <HelpText>{t(`kindDescription.${rule.kind}`)}</HelpText>
      </DetailTitle>
      <DetailActions actions={actions} />
      {viewOnly && <ViewOnlyNotice />}
      <RuleControls rule={rule} onToggle={onToggle} />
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
            <CodeBlock>{ruleToSshCommand(rule, target, jump)}</CodeBlock>
          </div>
        </Fact>
      </dl>
    </DetailFrame>
  )
}
