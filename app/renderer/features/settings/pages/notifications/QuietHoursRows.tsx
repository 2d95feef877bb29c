/*
 * Edits quiet hours as a switch plus a start and an end time, which appear while the switch is on.
 * Times are minutes of the day. The three values share one setting, so each change spreads the
 * stored object and replaces one field.
 */
import { useTranslation } from 'react-i18next'
import { formatMinuteOfDay } from '#core-model/notifications/notifications'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { ChoiceRow } from '../../rows/ChoiceRow.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'

/**
 * Indexes 0 to 47 give the minutes 0 to 1410, so the last option is 23:30 and midnight appears
 * once, as 0.
 */
const HALF_HOURS = Array.from({ length: 48 }, (_, index) => ({
  value: index * 30,
  label: formatMinuteOfDay(index * 30),
}))

export function QuietHoursRows({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('notifications.quietHours')
  // Shared by both rows. formatCustom gives a label to a stored time between the half hours, such
  // as 1335, shown as 22:15.
  const time = { options: HALF_HOURS, formatCustom: formatMinuteOfDay }
  return (
    <>
      <SwitchRow
        {...row}
        disabled={disabled}
        value={value.enabled}
        onValueChange={(enabled) => void save((stored) => ({ ...stored, enabled }))}
      />
      {value.enabled && (
        <>
          <ChoiceRow
            {...time}
            label={t('notifications.quietFrom')}
            help="settings.notifications.quietFrom"
            value={value.from}
            onChange={(from) => save((stored) => ({ ...stored, from }))}
          />
          <ChoiceRow
            {...time}
            label={t('notifications.quietUntil')}
            help="settings.notifications.quietUntil"
            value={value.to}
            onChange={(to) => save((stored) => ({ ...stored, to }))}
          />
        </>
      )}
    </>
  )
}
