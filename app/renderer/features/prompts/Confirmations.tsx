/*
 * Three yes or no dialogs: whether to save credentials, whether to accept a notice, and whether to
 * connect after a team host has changed. Each one builds its text from the payload and sends one
 * boolean through respond, named save in the first and accept in the others. In all three,
 * takesKeys sits on the button that declines.
 */
import { useTranslation } from 'react-i18next'
import type { TeamHostField } from '#core-model/connect/prompts'
import { readableAddress } from '#core-model/text/shown-name'
import type { PromptProps } from '../../frame/registry.ts'
import { i18n, uiLocale } from '../../i18n/i18n.ts'
import type { TextKey } from '../../i18n/keys.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { takesKeys } from '../../kit/layers/focus.ts'
import { UnaskedDialog } from '../../kit/layers/UnaskedDialog.tsx'
import { captionClass } from '../../kit/styles.ts'
import { hostName } from '../../state/host-names.ts'
import { entitiesQuery, queryClient } from '../../state/queries.ts'

/**
 * Both buttons answer, and declining is an explicit save: false rather than silence.
 */
export function SaveCredentialsPrompt({ prompt: { payload }, respond }: PromptProps<'save-credentials'>) {
  const { t } = useTranslation('knownhosts')
  // Reads the hosts already in the query cache, without fetching or subscribing. If they are not
  // loaded, or the id is not among them, the title falls back to the one without a host name.
  const host = queryClient.getQueryData(entitiesQuery('host').queryKey)?.find(({ id }) => id === payload.hostId)
  return (
    <UnaskedDialog
      title={host ? t('saveCredentials.titleFor', { host: hostName(host) }) : t('saveCredentials.title')}
      description={t('saveCredentials.body')}
      footer={
        <>
          <Button {...takesKeys} onClick={() => respond({ save: false })}>
            {t('saveCredentials.no')}
          </Button>
          <Button variant="primary" onClick={() => respond({ save: true })}>
            {t('saveCredentials.yes')}
          </Button>
        </>
      }
    />
  )
}

/**
 * Title, message, detail and both button labels come from the payload, so nothing is translated
 * here. The detail keeps its line breaks through whitespace-pre-line.
 */
export function NoticePrompt({ prompt: { payload }, respond }: PromptProps<'notice'>) {
  return (
    <UnaskedDialog
      title={payload.title}
      description={payload.message}
      footer={
        <>
          <Button {...takesKeys} onClick={() => respond({ accept: false })}>
            {payload.cancelLabel}
          </Button>
          <Button variant="primary" onClick={() => respond({ accept: true })}>
            {payload.confirmLabel}
          </Button>
        </>
      }
    >
      <p className="wrap-anywhere whitespace-pre-line">{payload.detail}</p>
    </UnaskedDialog>
  )
}

/** The compiler asks here for the text of a new field that people approve. */
const nameOf = (field: TeamHostField): TextKey<'prompts'> => `prompts:teamHostChanged.fields.${field}`

export function TeamHostChangedPrompt({ prompt: { payload }, respond }: PromptProps<'team-host-changed'>) {
  // The first namespace is the default one, which is why the cancel label needs its common:
  // prefix.
  const { t } = useTranslation(['prompts', 'common'])
  const { changedByName: name, vaultName: vault } = payload
  const time = new Date(payload.changedAt).toLocaleString(uiLocale())
  // Used when the payload has no name for who made the change. It then tells apart a change by
  // this person and one by somebody unknown.
  const unnamed = payload.changedByYou ? t('teamHostChanged.byYou', { time }) : t('teamHostChanged.byUnknown', { time })
  // Only addresses pass through readableAddress; other values are shown as they are. An empty
  // result becomes the text for none, so a username that goes from '' to root reads as none before
  // and root now.
  const valueCell = (field: TeamHostField, value: string) => (
    <td className="font-mono text-sm wrap-anywhere select-text">
      {(field === 'address' ? readableAddress(value) : value) || t('teamHostChanged.none')}
    </td>
  )

  // Rows are keyed by field, so a field may occur only once in changes. Their names go through
  // i18n.t because nameOf returns a key that already carries its namespace, such as
  // prompts:teamHostChanged.fields.username.
  return (
    <UnaskedDialog
      size="lg"
      title={t('teamHostChanged.title', { host: payload.label })}
      description={name ? t('teamHostChanged.by', { name, time }) : unnamed}
      footer={
        <>
          <Button {...takesKeys} onClick={() => respond({ accept: false })}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={() => respond({ accept: true })}>
            {t('teamHostChanged.connect')}
          </Button>
        </>
      }
    >
      {payload.jump && <p>{t('teamHostChanged.jump')}</p>}
      {payload.ownLogin && <p>{t('teamHostChanged.ownLogin')}</p>}
      <p>{vault ? t('teamHostChanged.check', { vault }) : t('teamHostChanged.checkNoVault')}</p>
      <table className="w-full table-fixed text-left [&_tr>*]:py-1.5 [&_tr>*]:pr-3 [&_tr>*]:align-baseline">
        <thead>
          <tr>
            <th className={captionClass}>{t('teamHostChanged.setting')}</th>
            <th className={captionClass}>{t('teamHostChanged.before')}</th>
            <th className={captionClass}>{t('teamHostChanged.now')}</th>
          </tr>
        </thead>
        <tbody>
          {payload.changes.map(({ field, before, after }) => (
            <tr key={field} className="border-t">
              <th scope="row" className="font-normal">
                {i18n.t(nameOf(field))}
              </th>
              {valueCell(field, before)}
              {valueCell(field, after)}
            </tr>
          ))}
        </tbody>
      </table>
    </UnaskedDialog>
  )
}
