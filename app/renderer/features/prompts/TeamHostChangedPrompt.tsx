/*
 * Warns that a host shared in a team was changed and lists each changed setting with its value
 * before and now, so that the user can decide whether to connect. It uses `PromptDialog`, which
 * cannot be dismissed, so the answer comes from one of the two buttons: Cancel sends `accept:
 * false`, Connect sends `accept: true`.
 */
import { useTranslation } from 'react-i18next'
import type { PromptProps } from '../../frame/registry.ts'
import { uiLocale } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { takesKeys } from '../../kit/layers/focus.ts'
import { captionClass } from '../../kit/styles.ts'
import { PromptDialog } from './PromptDialog.tsx'

export function TeamHostChangedPrompt({ prompt: { payload }, respond }: PromptProps<'team-host-changed'>) {
  const { t } = useTranslation(['prompts', 'common'])
  // Either name may be absent; the description and the request to check then switch to wording
  // that does without it.
  const { changedByName: name, vaultName: vault } = payload
  const time = new Date(payload.changedAt).toLocaleString(uiLocale())
  // An empty value means the setting was not set, and a blank cell would not say so. A change from
  // "" to "elsewhere" shows the "none" text before and "elsewhere" now.
  const valueCell = (value: string) => (
    <td className="font-mono text-sm wrap-anywhere select-text">{value || t('teamHostChanged.none')}</td>
  )

  return (
    <PromptDialog
      size="lg"
      title={t('teamHostChanged.title', { host: payload.label })}
      description={name ? t('teamHostChanged.by', { name, time }) : t('teamHostChanged.byUnknown', { time })}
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
                {t(`teamHostChanged.fields.${field}`)}
              </th>
              {valueCell(before)}
              {valueCell(after)}
            </tr>
          ))}
        </tbody>
      </table>
    </PromptDialog>
  )
}
