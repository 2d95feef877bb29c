/*
 * Shows cards in the window's corner for guests who wait to be admitted or ask for control, and
 * supplies the same questions for ShareDialog to show inline. Cards are derived from the useShares
 * store on each render. An answer only sends a command or dismisses the request, and the card goes
 * when the store no longer lists it.
 */
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { ShareParticipant } from '#contract/ipc/views/share'
import { invoke } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { AnswerKey } from '../../kit/layers/AnswerKey.tsx'
import { keepFocus } from '../../kit/layers/focus.ts'
import { attempt, holdToastRightInset } from '../../kit/layers/toast.ts'
import { useWorkspaceDialogs } from '../../workspace/dialogs.ts'
import {
  type ControlRequest,
  dismissRequest,
  grantControl,
  openShareDialog,
  useShares,
} from '../../workspace/share/shares.ts'
import { paneOfSession } from '../../workspace/status.ts'

/** Guests who wait for an answer, in the corner of the window. The share dialog shows them itself while open. */
export function ShareRequests() {
  const { t } = useTranslation('terminal')
  const shares = useShares((state) => state.shares)
  const requests = useShares((state) => state.requests)
  // Only the first dialog counts, so a share dialog further back does not hide the cards. One in
  // front hides those of all shares, whichever session it belongs to.
  const isDialogOpen = useWorkspaceDialogs(({ dialogs }) => dialogs[0]?.kind === 'share')
  // Each guest is paired with its share id, which the answer needs and which keeps the keys
  // distinct when one user waits in two shares.
  const waiting = Object.values(shares).flatMap(({ shareId, waiting: guests = [] }) =>
    guests.map((guest) => ({ shareId, guest })),
  )
  const isShown = !isDialogOpen && waiting.length + requests.length > 0
  // The returned function is the effect's cleanup, so the inset ends when the last card goes. By
  // Tailwind's default scale a card is 20rem wide and 1rem from the edge, so 22rem leaves a gap of
  // 1rem. The hook must stay above the early return to run on every render.
  useEffect(() => (isShown ? holdToastRightInset('22rem') : undefined), [isShown])
  if (!isShown) return null

  return (
    <div className="fixed right-4 bottom-4 z-dialog flex max-h-[calc(100%-4rem)] w-80 flex-col gap-2 overflow-y-auto">
      {waiting.map(({ shareId, guest }) => (
        <Card key={`${shareId} ${guest.userId}`} title={t('share.admitTitle')} shareId={shareId}>
          <AdmitQuestion shareId={shareId} guest={guest} />
        </Card>
      ))}
      {requests.map((request) => (
        <Card key={`${request.shareId} ${request.userId}`} title={t('share.requestTitle')} shareId={request.shareId}>
          <ControlQuestion request={request} textKey="requestBody" />
        </Card>
      ))}
    </div>
  )
}

/** The guest chooses the name, while the account is verified by the server. */
export function AdmitQuestion({ shareId, guest }: { shareId: string; guest: ShareParticipant }) {
  const { t } = useTranslation('terminal')
  const { userId, name, email } = guest
  // Only a missing email falls back to the fingerprint, the last eight characters without dashes:
  // an id ending in -56789abcdef0 gives 9abcdef0. An empty name, by contrast, is replaced too.
  const account = email ?? t('share.admitUserId', { fingerprint: userIdFingerprint(userId) })
  return (
    <Question
      text={t('share.admitInline', { name: name || t('share.unnamed'), account })}
      no={t('share.denyGuest')}
      yes={t('share.admit')}
      onNo={() => void attempt(() => invoke('share.deny', { shareId, userId }))}
      onYes={() => void attempt(() => invoke('share.admit', { shareId, userId }))}
    />
  )
}

/**
 * Refusing passes the request to dismissRequest, while allowing grants control inside attempt. The
 * text key lets the card and the dialog word the same question differently.
 */
export function ControlQuestion({
  request,
  textKey,
}: {
  request: ControlRequest
  textKey: 'requestInline' | 'requestBody'
}) {
  const { t } = useTranslation('terminal')
  const { shareId, userId, name } = request
  return (
    <Question
      text={t(`share.${textKey}`, { name: name || t('share.unnamed') })}
      no={t('share.notNow')}
      yes={t('share.allow')}
      onNo={() => dismissRequest(request)}
      onYes={() => void attempt(() => grantControl(shareId, userId))}
    />
  )
}

function Card({ title, shareId, children }: { title: string; shareId: string; children: ReactNode }) {
  // The dialog asks the same, and can be used by keyboard.
  function openDialog(): void {
    // The store is read at the key press, so the card need not subscribe to it. If the share or
    // its pane is gone by then, nothing opens.
    const paneId = paneOfSession(useShares.getState().shares[shareId]?.sessionId ?? '')
    if (paneId) openShareDialog(paneId)
  }
  return (
    <div
      role="alert"
      className="flex flex-col gap-1 rounded-lg border border-primary bg-raised p-3 shadow-floating"
      onMouseDown={keepFocus}
    >
      <div className="flex flex-wrap items-center justify-between gap-x-2">
        <h2 className="font-semibold">{title}</h2>
        <AnswerKey onPress={openDialog} />
      </div>
      {children}
    </div>
  )
}

interface QuestionProps {
  text: string
  no: string
  yes: string
  onNo: () => void
  onYes: () => void
}

function Question({ text, no, yes, onNo, onYes }: QuestionProps) {
  return (
    <div className="flex w-full flex-wrap items-center justify-end gap-2">
      <p className="min-w-48 flex-1 text-sm wrap-anywhere">{text}</p>
      <div className="flex gap-2">
        <Button size="sm" onClick={onNo}>
          {no}
        </Button>
        <Button size="sm" variant="primary" onClick={onYes}>
          {yes}
        </Button>
      </div>
    </div>
  )
}

/** The end of a user id, which is enough to compare. */
const userIdFingerprint = (userId: string): string => userId.replaceAll('-', '').slice(-8)
