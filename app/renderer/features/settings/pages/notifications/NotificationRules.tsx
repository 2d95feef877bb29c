/*
 * Lists the stored notification rules with a delete button for each, and places the form for a new
 * one below. Both adding and deleting are functions applied to the stored list, not to the list
 * this render shows. The form receives the rendered rules for its checks and learns from the
 * result of add whether the rule was saved.
 */
import { useTranslation } from 'react-i18next'
import { NOTIFICATION_RULES_MAX, type NotificationRule } from '#core-model/notifications/notifications'
import { Button } from '../../../../kit/controls/Button.tsx'
import { RowError } from '../../../../kit/forms/RowError.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'
import { NewNotificationRule } from './NewNotificationRule.tsx'

export function NotificationRules() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value: rules, save } = useSettingRow('notifications.rules')
  // Removes by id, so the position in the list does not matter, and an id that is already gone
  // leaves the rest as it was.
  const remove = (id: string) => save((stored) => stored.filter((rule) => rule.id !== id))
  // Checks the limit again on the stored list, which may have grown since the form checked the
  // rendered one. A full list is returned unchanged, so it cannot exceed the maximum this way.
  const add = (added: NotificationRule) =>
    save((stored) => (stored.length < NOTIFICATION_RULES_MAX ? [...stored, added] : stored))

  return (
    <div id={`setting-${row.settingKey}`} className="flex flex-col gap-2 px-3 py-2">
      <RowText label={row.label} description={t('notifications.rulesHint')} />
      {rules.length === 0 ? (
        <p className="text-sm text-muted">{t('notifications.rulesEmpty')}</p>
      ) : (
        <ul aria-label={t('notifications.rulesList')} className="flex flex-col gap-1">
          {rules.map(({ id, name, regex, caseSensitive }) => (
            <li key={id} className="flex items-center gap-2">
              <span className="max-w-1/3 truncate">{name}</span>
              <code className="min-w-0 truncate rounded-sm bg-hover px-1.5 py-0.5 font-mono text-sm whitespace-pre">
                {regex}
              </code>
              {caseSensitive && <span className="shrink-0 text-sm text-muted">{t('notifications.ruleCaseOn')}</span>}
              <Button
                size="sm"
                variant="text"
                aria-label={t('notifications.ruleRemove', { name })}
                onClick={() => void remove(id)}
                className="ml-auto"
              >
                {t('common:actions.delete')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <NewNotificationRule rules={rules} onAdd={add} />
      <RowError settingKey={row.settingKey} />
    </div>
  )
}
