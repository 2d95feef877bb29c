/*
 * Draws the yes-or-no rows with which a host answers guests: letting someone in who waits, and
 * giving control to someone who asks. Both exported components pick the texts and actions and
 * leave the layout to one shared row. They keep no state, so a row stays for as long as its parent
 * renders it.
 */
import { useTranslation } from 'react-i18next'
import type { ShareParticipant } from '#contract/ipc/views/share'
import { invoke } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { attempt } from '../../kit/layers/toast.ts'
import { type ControlRequest, dismissRequest, grantControl } from '../../workspace/share/shares.ts'
import { userIdFingerprint } from './invite.ts'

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

/** The guest chooses the name, while the account is verified by the server. */
export function AdmitQuestion({ shareId, guest }: { shareId: string; guest: ShareParticipant }) {
  const { t } = useTranslation('terminal')
  const { userId, name, email } = guest
  // Without an email, the end of the user id stands in: an id ending in `-0000abcd1234` is shown
  // as `abcd1234`, so the host can still compare something the guest did not choose.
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

export function ControlQuestion({
  request,
  textKey,
}: {
  request: ControlRequest
  textKey: 'requestInline' | 'requestBody'
}) {
  const { t } = useTranslation('terminal')
  // An empty name falls back to the unnamed label below, because `||` also catches an empty
  // string, which `??` would let through.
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
