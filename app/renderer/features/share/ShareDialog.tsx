/*
 * Shares one terminal session from a dialog whose body follows the state: a notice when signed
 * out, a form while the session has no hosted share, and a live view once it has one. The form
 * calls startShare and does nothing on success, because the dialog switches by itself when the
 * hosted share appears in the useShares store. The live view takes its invite link and the control
 * requests from that same store by share id. Its buttons only send commands, and what it shows
 * changes when the store does.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ShareParticipant, ShareStateView } from '#contract/ipc/views/share'
import {
  SHARE_INVITE_CHOICES,
  SHARE_INVITE_DEFAULT,
  type ShareInviteChoice,
  shareInviteEndAt,
  shareInviteHours,
} from '#core-model/expiry'
import { invoke } from '../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../format/dates.ts'
import { joinSentences } from '../../format/sentences.ts'
import { openAccountPage } from '../../frame/navigation.ts'
import type { QueuedProps } from '../../frame/registry.ts'
import { copySecret } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { FieldRow } from '../../kit/forms/FieldRow.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { Group } from '../../kit/forms/Group.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { attempt } from '../../kit/layers/toast.ts'
import { rowClass } from '../../kit/styles.ts'
import { useHosts } from '../../state/entities.ts'
import { useAccountStatus } from '../../state/queries.ts'
import { useTeamPolicy } from '../../state/team-policy.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { grantControl, hostedShareOf, startShare, stopShare, useShares } from '../../workspace/share/shares.ts'
import { paneOfSession } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { AdmitQuestion, ControlQuestion } from './ShareRequests.tsx'

/** Starts sharing a terminal, and then shows the participants. */
export function ShareDialog({ sessionId, close }: QueuedProps<'share'>) {
  const { t } = useTranslation(['terminal', 'common'])
  const share = useShares((state) => hostedShareOf(state, sessionId))
  const { data: account } = useAccountStatus()
  // An account status that is still undefined does not count as signed out, so the notice does not
  // flash up before the query has answered. Until then the form or the live view is shown.
  const isSignedOut = account !== undefined && account.mode !== 'account'

  // Closes first, so that the dialog does not stay open over the account page.
  function openAccount() {
    close()
    openAccountPage()
  }

  return (
    <Dialog
      open
      onOpenChange={close}
      size="lg"
      title={t('share.title')}
      footer={<Button onClick={close}>{t('common:actions.close')}</Button>}
    >
      {isSignedOut ? (
        <Notice action={<Button onClick={openAccount}>{t('share.openAccount')}</Button>}>
          {t('share.signInRequired')}
        </Notice>
      ) : share ? (
        <LiveShare share={share} />
      ) : (
        <StartShare sessionId={sessionId} />
      )}
    </Dialog>
  )
}

/**
 * The ends of translation keys: pointEnd is looked up as share.pointEnd. The const assertion keeps
 * the literal types, so the composed key is not widened to any string.
 */
const POINTS = ['pointEncrypted', 'pointViewOnly', 'pointEnd'] as const

/** How long a team lets this session be shared. */
function useShareLifetimes(sessionId: string): readonly ShareInviteChoice[] {
  const pane = useTabsStore(({ panes }) => panes[paneOfSession(sessionId) ?? ''])
  const hostId = pane && hostIdOf(pane)
  // The lookup goes from session to pane to host to vault, and a gap on the way leaves vaultId
  // undefined. maxShareHours is asked even then, so the policy decides what holds without a vault.
  const vaultId = useHosts().data?.find(({ id }) => id === hostId)?.vaultId
  const maxHours = useTeamPolicy().maxShareHours(vaultId)
  // The limit is inclusive: with 24 hours allowed, a choice of 24 stays and one of 25 would go.
  // The order of SHARE_INVITE_CHOICES is kept, which matters to StartShare because it falls back
  // to the last entry. The result can be empty.
  return SHARE_INVITE_CHOICES.filter((choice) => shareInviteHours(choice) <= maxHours)
}

function StartShare({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation('terminal')
  const lifetimes = useShareLifetimes(sessionId)
  // Keeps a permitted choice and replaces any other with the last permitted one. With an empty
  // list the choice comes back as it is. The select displays this result without writing it to the
  // form, so values.lifetime can still hold a default that the team does not permit.
  const allowed = (choice: ShareInviteChoice) => (lifetimes.includes(choice) ? choice : (lifetimes.at(-1) ?? choice))
  const { bind, submit, isBusy, error, values } = useForm({
    values: { lifetime: SHARE_INVITE_DEFAULT, guests: 'watch' as 'watch' | 'ask' },
    // The lifetime passes through allowed again because the form may hold a value other than the
    // one displayed. The end is counted from the moment of submitting, so time spent in the open
    // dialog does not shorten it. Guests set to 'watch' give a read-only share, and 'ask' gives
    // one in which control can be granted.
    submit: ({ lifetime, guests }) =>
      startShare({
        sessionId,
        expiresAt: shareInviteEndAt(allowed(lifetime), Date.now()),
        readOnly: guests === 'watch',
      }),
  })
  const [lifetimeId, guestsId] = [useId(), useId()]

  return (
    <>
      <p>{t('share.intro')}</p>
      <ul className="flex list-disc flex-col gap-1 pl-5 text-muted">
        {POINTS.map((point) => (
          <li key={point}>{t(`share.${point}`)}</li>
        ))}
      </ul>
      <FieldRow>
        <Field htmlFor={lifetimeId} label={t('share.linkWorksFor')} help="share.linkWorksFor">
          <Select
            id={lifetimeId}
            options={lifetimes.map((value) => ({ value, label: t(`share.lasts.${value}`) }))}
            {...bind('lifetime')}
            value={allowed(values.lifetime)}
          />
        </Field>
        <Field htmlFor={guestsId} label={t('share.guestsCan')} help="share.guestsCan">
          <Select
            id={guestsId}
            options={[
              { value: 'watch', label: t('share.guestsWatch') },
              { value: 'ask', label: t('share.guestsAsk') },
            ]}
            {...bind('guests')}
          />
        </Field>
      </FieldRow>
      {error && <ErrorText>{error}</ErrorText>}
      <Button variant="primary" className="self-start" busy={isBusy} onClick={() => submit()}>
        {t(isBusy ? 'share.starting' : 'share.start')}
      </Button>
    </>
  )
}

/**
 * Guests who have joined, guests who wait and requests for control are listed in one group. The
 * text for an empty list looks at the participants alone, so it can stand above a waiting guest.
 */
function LiveShare({ share }: { share: ShareStateView }) {
  const { t } = useTranslation('terminal')
  const { shareId, participants, waiting = [], hasControl, expiresAt, readOnly } = share
  // The filter runs outside the selector on purpose: inside, it would build a new array on each
  // call, and the store hook could take every update for a change.
  const requests = useShares((state) => state.requests).filter((request) => request.shareId === shareId)
  // Without expiresAt this is false, and the whole paragraph is left out, the read-only note
  // included.
  const time = expiresAt !== undefined && formatDate(expiresAt, DAY_AND_TIME)

  return (
    <>
      {time && (
        <p className="text-muted">
          {joinSentences(t('share.linkUntil', { time }), readOnly && t('share.readOnlyNote'))}
        </p>
      )}
      <InviteLink shareId={shareId} />
      <Group
        title={t('share.participants', { count: participants.length })}
        action={
          <span className="text-sm text-muted">{t(hasControl ? 'share.youHaveControl' : 'share.guestHasControl')}</span>
        }
      >
        {participants.map((guest) => (
          <GuestRow key={`there ${guest.userId}`} share={share} guest={guest} />
        ))}
        {participants.length === 0 && <p className={`${rowClass} text-muted`}>{t('share.noParticipants')}</p>}
        {waiting.map((guest) => (
          <div key={guest.userId} className={rowClass}>
            <AdmitQuestion shareId={shareId} guest={guest} />
          </div>
        ))}
        {requests.map((request) => (
          <div key={`asks ${request.userId}`} className={rowClass}>
            <ControlQuestion request={request} textKey="requestInline" />
          </div>
        ))}
      </Group>
      <EndShare shareId={shareId} />
    </>
  )
}

function InviteLink({ shareId }: { shareId: string }) {
  const { t } = useTranslation('terminal')
  const id = useId()
  // The link is kept in the store apart from the share itself. While there is none for this share,
  // the field is empty and the copy button is disabled.
  const link = useShares(({ invites }) => invites[shareId]) ?? ''
  return (
    <Field htmlFor={id} label={t('share.inviteLink')} help="share.inviteLink" hint={t('share.inviteHint')}>
      <div className="flex gap-2">
        <Input id={id} readOnly value={link} className="flex-1 font-mono" onFocus={({ target }) => target.select()} />
        <Button disabled={link === ''} onClick={() => void copySecret(link, t('share.copied'))}>
          {t('share.copy')}
        </Button>
      </div>
    </Field>
  )
}

function GuestRow({ share, guest }: { share: ShareStateView; guest: ShareParticipant }) {
  const { t } = useTranslation('terminal')
  const { shareId, controller, hasControl, readOnly } = share
  const { userId, name, email } = guest
  // Both conditions are needed: a guest is marked only while the host lacks control and controller
  // names that guest. With hasControl true no row is marked, whatever controller says.
  const isHolder = !hasControl && controller === userId
  // The holder's button releases control for the share, which needs no user id, while any other
  // row grants control to its own guest. It runs on a click, inside attempt, and a read-only share
  // has no such button.
  const change = () => (isHolder ? invoke('share.releaseControl', { shareId }) : grantControl(shareId, userId))
  return (
    <div className={rowClass}>
      <span className="flex min-w-40 flex-1 items-center gap-2">
        <span title={email} className="truncate">
          {name || t('share.unnamed')}
        </span>
        {isHolder && <Badge>{t('share.typing')}</Badge>}
      </span>
      {!readOnly && (
        <Button size="sm" onClick={() => void attempt(change)}>
          {t(isHolder ? 'share.revoke' : 'share.grant')}
        </Button>
      )}
    </div>
  )
}

function EndShare({ shareId }: { shareId: string }) {
  const { t } = useTranslation('terminal')
  // The first button only asks, and stopShare runs from the confirmation. Just onCancel sets this
  // back here: after confirming, the question goes away together with LiveShare, once
  // hostedShareOf no longer finds the share.
  const [isAsked, setAsked] = useState(false)
  return (
    <>
      <Button variant="caution" className="self-start" onClick={() => setAsked(true)}>
        {t('share.end')}
      </Button>
      <ConfirmDialog
        open={isAsked}
        destructive
        title={t('share.endTitle')}
        description={t('share.endBody')}
        confirmLabel={t('share.end')}
        onConfirm={() => void stopShare(shareId)}
        onCancel={() => setAsked(false)}
      />
    </>
  )
}
