import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../../frame/registry.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { Question, Titles } from './Question.tsx'

export function ConfirmCloseDialog({ scope, id, title, close }: QueuedProps<'confirmClose'>) {
  const { t } = useTranslation('terminal')
  return (
    <Question
      destructive
      title={t(`closeConfirm.${scope}Title`, { title })}
      description={t('closeConfirm.body')}
      confirmLabel={t('closeConfirm.confirm')}
      onConfirm={() => (scope === 'tab' ? tabs.closeTab(id) : tabs.closePane(id))}
      close={close}
    />
  )
}

export function ConfirmCloseManyDialog({ tabIds, running, close }: QueuedProps<'confirmCloseMany'>) {
  const { t } = useTranslation('terminal')
  return (
    <Question
      destructive
      title={t('closeConfirm.manyTitle', { count: tabIds.length })}
      description={t('closeConfirm.manyBody')}
      confirmLabel={t('closeConfirm.confirm')}
      onConfirm={() => tabIds.forEach((id) => tabs.closeTab(id))}
      close={close}
    >
      <div>
        <p>{t('closeConfirm.manyRunning', { count: running.length })}</p>
        <Titles titles={running} />
      </div>
    </Question>
  )
}
