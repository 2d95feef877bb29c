/*
 * Asks for confirmation before terminal tabs, panes or a connection are ended. Both dialogs only
 * choose texts and an action; Question shows them and runs the action after a yes. One dialog ends
 * a single target chosen by scope, the other closes a list of tabs.
 */
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../../frame/registry.ts'
import { disconnect } from '../../../workspace/runtime/connection.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { Question, Titles } from './Question.tsx'

/**
 * Translation key endings by what is still busy. A disconnect has its own text and skips this
 * table.
 */
const BODIES = { command: 'body', transfers: 'transfersBody', both: 'bothBody' } as const
const ENDINGS = { tab: (id: string) => tabs.closeTab(id), pane: (id: string) => tabs.closePane(id), disconnect }

/**
 * With scope 'tab' and busy 'both', the texts are closeConfirm.tabTitle and closeConfirm.bothBody,
 * and a yes calls tabs.closeTab(id).
 */
export function ConfirmCloseDialog({ scope, id, title, busy, close }: QueuedProps<'confirmClose'>) {
  const { t } = useTranslation('terminal')
  return (
    <Question
      destructive
      title={t(`closeConfirm.${scope}Title`, { title })}
      description={t(`closeConfirm.${scope === 'disconnect' ? 'disconnectBody' : BODIES[busy]}`)}
      confirmLabel={t(scope === 'disconnect' ? 'closeConfirm.disconnect' : 'closeConfirm.confirm')}
      onConfirm={() => ENDINGS[scope](id)}
      close={close}
    />
  )
}

/**
 * The title counts the tabs to close, while the line above the list counts the entries of running,
 * so the two numbers can differ.
 */
export function ConfirmCloseManyDialog({ tabIds, running, transfers, close }: QueuedProps<'confirmCloseMany'>) {
  const { t } = useTranslation('terminal')
  return (
    <Question
      destructive
      title={t('closeConfirm.manyTitle', { count: tabIds.length })}
      description={t(transfers ? 'closeConfirm.manyBusyBody' : 'closeConfirm.manyBody')}
      confirmLabel={t('closeConfirm.confirm')}
      onConfirm={() => tabIds.forEach((id) => tabs.closeTab(id))}
      close={close}
    >
      <div>
        <p>{t(transfers ? 'closeConfirm.manyBusy' : 'closeConfirm.manyRunning', { count: running.length })}</p>
        <Titles titles={running} />
      </div>
    </Question>
  )
}
