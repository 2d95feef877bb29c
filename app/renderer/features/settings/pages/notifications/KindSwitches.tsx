/*
 * Shows a switch for each kind of notification that can be turned off, sorted into titled groups.
 * LABELS names the kinds and their text keys, while NOTIFICATION_KINDS supplies the group and the
 * default of each. The stored setting may hold just some kinds, with the defaults filling the
 * gaps, and a click merges one entry into it.
 */
import { useTranslation } from 'react-i18next'
import { NOTIFICATION_KINDS, type NotificationKind } from '#core-model/notifications/notification-kinds'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowError } from '../../../../kit/forms/RowError.tsx'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'

/**
 * Maps each kind to itself or to never, then reads all the values as a union, in which never
 * disappears. What remains are the kinds whose switch is 'setting'.
 */
type SwitchableKind = {
  [Kind in NotificationKind]: (typeof NOTIFICATION_KINDS)[Kind]['switch'] extends 'setting' ? Kind : never
}[NotificationKind]

/**
 * The satisfies clause makes a missing or surplus kind a type error, so a new switchable kind must
 * get a label here. The order of the entries is also the order of the switches within a group.
 */
const LABELS = {
  'session.disconnected': 'sessionDisconnected',
  'session.reconnected': 'sessionReconnected',
  'session.reconnectFailed': 'sessionReconnectFailed',
  'transfer.finished': 'transferFinished',
  'transfer.failed': 'transferFailed',
  'transfer.needsAnswer': 'transferNeedsAnswer',
  'forward.stopped': 'forwardStopped',
  'forward.autoStarted': 'forwardAutoStarted',
  'sync.failed': 'syncFailed',
  'account.newDevice': 'newDevice',
  'team.joined': 'teamJoined',
  'team.accessChanged': 'teamAccessChanged',
  'team.removed': 'teamRemoved',
  'share.request': 'shareRequest',
  'app.update': 'appUpdate',
  'app.unfinishedTransfers': 'unfinishedTransfers',
  'app.lockedWithTransfers': 'lockedWithTransfers',
} as const satisfies Record<SwitchableKind, string>

/**
 * Pairs a group of NOTIFICATION_KINDS with its title key, in display order. A kind whose group is
 * not listed here would get no switch.
 */
const GROUPS = [
  ['connection', 'notifyConnection'],
  ['transfer', 'notifyTransfer'],
  ['forward', 'notifyForward'],
  ['account', 'notifyAccount'],
  ['app', 'notifyApp'],
] as const

/**
 * Object.keys is typed as string[]; the cast holds because LABELS has exactly these keys.
 */
const KINDS = Object.keys(LABELS) as SwitchableKind[]

export function KindSwitches({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation('settings')
  // A kind without a stored value falls back to its default through ??, which keeps an explicit
  // false. Saving goes through a function of the stored object, so clicking one kind on
  // {'transfer.failed': false} adds an entry and retains that one.
  const { row, value, save } = useSettingRow('notifications.kinds')
  return (
    <div id={`setting-${row.settingKey}`} className="flex flex-col gap-5">
      {GROUPS.map(([group, title]) => (
        <Group
          key={group}
          title={t(`groups.${title}`)}
          description={group === 'account' && t('notifications.accountNote')}
        >
          {KINDS.filter((kind) => NOTIFICATION_KINDS[kind].group === group).map((kind) => (
            <SwitchRow
              key={kind}
              label={t(`notifications.${LABELS[kind]}`)}
              help={`settings.notifications.${LABELS[kind]}`}
              disabled={disabled}
              value={value[kind] ?? NOTIFICATION_KINDS[kind].enabled}
              onValueChange={(isOn) => void save((stored) => ({ ...stored, [kind]: isOn }))}
            />
          ))}
        </Group>
      ))}
      <RowError settingKey={row.settingKey} />
    </div>
  )
}
