import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { keepFocus } from '../../kit/layers/focus.ts'
import { holdToastRightInset } from '../../kit/layers/toast.ts'
import { useWorkspaceDialogs } from '../../workspace/dialogs.ts'
import { useShares } from '../../workspace/share/shares.ts'
import { AdmitQuestion, ControlQuestion } from './questions.tsx'

/** Guests who wait for an answer, in the corner of the window. The share dialog shows them itself while open. */
export function ShareRequests() {
  const { t } = useTranslation('terminal')
  const shares = useShares((state) => state.shares)
  const requests = useShares((state) => state.requests)
  const isDialogOpen = useWorkspaceDialogs(({ dialogs }) => dialogs[0]?.kind === 'share')
  const waiting = Object.values(shares).flatMap(({ shareId, waiting: guests = [] }) =>
    guests.map((guest) => ({ shareId, guest })),
  )
  const isShown = !isDialogOpen && waiting.length + requests.length > 0
  useEffect(() => (isShown ? holdToastRightInset('22rem') : undefined), [isShown])
  if (!isShown) return null

  return (
    <div className="fixed right-4 bottom-4 z-dialog flex max-h-[calc(100%-4rem)] w-80 flex-col gap-2 overflow-y-auto">
      {waiting.map(({ shareId, guest }) => (
        <Card key={`${shareId} ${guest.userId}`} title={t('share.admitTitle')}>
          <AdmitQuestion shareId={shareId} guest={guest} />
        </Card>
      ))}
      {requests.map((request) => (
        <Card key={`${request.shareId} ${request.userId}`} title={t('share.requestTitle')}>
          <ControlQuestion request={request} textKey="requestBody" />
        </Card>
      ))}
    </div>
  )
}

function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div
      role="alert"
      className="flex flex-col gap-1 rounded-lg border border-primary bg-raised p-3 shadow-floating"
      onMouseDown={keepFocus}
    >
      <h2 className="font-semibold">{title}</h2>
      {children}
    </div>
  )
}
