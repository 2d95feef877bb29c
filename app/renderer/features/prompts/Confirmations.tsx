import { useTranslation } from 'react-i18next'
import type { PromptProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { entitiesQuery, queryClient } from '../../state/queries.ts'
import { PromptDialog } from './PromptDialog.tsx'

export function SaveCredentialsPrompt({ prompt: { payload }, respond }: PromptProps<'save-credentials'>) {
  const { t } = useTranslation('knownhosts')
  const host = queryClient.getQueryData(entitiesQuery('host').queryKey)?.find(({ id }) => id === payload.hostId)
  return (
    <Confirmation
      title={host ? t('saveCredentials.titleFor', { host: host.label }) : t('saveCredentials.title')}
      body={t('saveCredentials.body')}
      no={t('saveCredentials.no')}
      yes={t('saveCredentials.yes')}
      onAnswer={(save) => respond({ save })}
    />
  )
}

export function BroadcastConfirmPrompt({ prompt: { payload }, respond }: PromptProps<'broadcast-confirm'>) {
  const { t } = useTranslation(['prompts', 'common'])
  return (
    <Confirmation
      title={t('broadcastConfirm.title')}
      body={t('broadcastConfirm.body', { count: payload.sessionIds.length })}
      no={t('common:actions.cancel')}
      yes={t('broadcastConfirm.confirm')}
      onAnswer={(confirm) => respond({ confirm })}
    />
  )
}

interface ConfirmationProps {
  title: string
  body: string
  no: string
  yes: string
  onAnswer: (isYes: boolean) => void
}

/** These open while the person is typing. The text gets the focus, so that the next key presses no button. */
function Confirmation({ title, body, no, yes, onAnswer }: ConfirmationProps) {
  return (
    <PromptDialog
      title={title}
      description={
        <span ref={takeFocus} tabIndex={-1} className="outline-none">
          {body}
        </span>
      }
      footer={
        <>
          <Button onClick={() => onAnswer(false)}>{no}</Button>
          <Button variant="primary" onClick={() => onAnswer(true)}>
            {yes}
          </Button>
        </>
      }
    />
  )
}

const takeFocus = (element: HTMLElement | null) => element?.focus()
