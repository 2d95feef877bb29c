/*
 * Renders a form that starts sharing the given session, with a choice of how long the link works
 * and what guests may do. useDraft holds both values and feeds the selects through bind, while
 * useSubmit runs startShare and supplies the busy state and the error. The started share is not
 * handled here, so showing it is left to whoever renders the form.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { SHARE_INVITE_CHOICES, SHARE_INVITE_DEFAULT, shareInviteEndAt } from '#core-model/expiry'
import { Button } from '../../kit/controls/Button.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { useDraft } from '../../kit/forms/draft.ts'
import { Field } from '../../kit/forms/Field.tsx'
import { FieldRow } from '../../kit/forms/FieldRow.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { startShare } from '../../workspace/share/shares.ts'

const POINTS = ['pointEncrypted', 'pointViewOnly', 'pointEnd'] as const

export function StartShare({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation('terminal')
  // The cast gives guests both options as its type, so that the select can set 'ask' as well as
  // the initial 'watch'.
  const { values, bind } = useDraft({ lifetime: SHARE_INVITE_DEFAULT, guests: 'watch' as 'watch' | 'ask' })
  // Date.now() is called inside the callback, so the link's lifetime counts from submitting and
  // not from rendering. 'watch' makes readOnly true, and 'ask' makes it false.
  const { submit, isBusy, error } = useSubmit(true, () =>
    startShare({
      sessionId,
      expiresAt: shareInviteEndAt(values.lifetime, Date.now()),
      readOnly: values.guests === 'watch',
    }),
  )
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
            options={SHARE_INVITE_CHOICES.map((value) => ({ value, label: t(`share.lasts.${value}`) }))}
            {...bind('lifetime')}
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
