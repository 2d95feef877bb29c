/*
 * Builds the submenu that switches a session's notification triggers on and off. Each switch reads
 * the session's trigger list from the store and, when chosen, hands back a complete new list. A
 * list that the store does not have yet is requested while the menu is built, and counts as empty
 * for that build.
 */
import { AGENT_PRESET_TRIGGERS, NOTIFY_TRIGGERS, type NotifyTrigger } from '#core-model/notifications/notifications'
import { openSettingsSection } from '../frame/navigation.ts'
import { i18n } from '../i18n/i18n.ts'
import type { CheckEntry, MenuEntry } from '../kit/layers/menu-entries.ts'
import { notifications, useNotificationsStore } from '../state/notifications.ts'
import { ignoreFailure } from '../state/subscriptions.ts'

/** What the session sends notifications about. Disabled without a session. */
export function notifyMenuEntry(sessionId: string | null): MenuEntry {
  const entry = { id: 'notify', label: i18n.t('notifications:notify.menu') }
  if (!sessionId) return { ...entry, disabled: true, submenu: [] }
  return {
    ...entry,
    submenu: [
      ...NOTIFY_TRIGGERS.map((trigger) => notifyTriggerEntry(sessionId, trigger)),
      { id: 'notify-sep', type: 'separator' },
      notifyPresetEntry(sessionId),
      {
        id: 'notify-rules',
        label: i18n.t('notifications:notify.rules'),
        onSelect: () => openSettingsSection('notifications'),
      },
    ],
  }
}

export const notifyTriggerEntry = (sessionId: string, trigger: NotifyTrigger): CheckEntry =>
  switchEntry(sessionId, trigger, [trigger])

/** Turns on all triggers that suit a session with a coding agent. */
export const notifyPresetEntry = (sessionId: string): CheckEntry =>
  switchEntry(sessionId, 'preset', AGENT_PRESET_TRIGGERS)

/** Checked if all of its triggers are on. */
function switchEntry(
  sessionId: string,
  name: NotifyTrigger | 'preset',
  triggers: readonly NotifyTrigger[],
): CheckEntry {
  const current = sessionTriggers(sessionId)
  // A preset of which only some triggers are on counts as off, so choosing it turns on the rest.
  const checked = triggers.every((trigger) => current.includes(trigger))
  // Without the switch's own triggers, so that completing a half-enabled preset lists none of them
  // twice.
  const others = current.filter((trigger) => !triggers.includes(trigger))
  return {
    id: `notify-${name}`,
    label: i18n.t(`notifications:notify.${name}`),
    checked,
    // Replaces the whole list: with A and B on, choosing A saves [B], and choosing it again saves
    // [B, A].
    onSelect: () => ignoreFailure(notifications.setTriggers(sessionId, checked ? others : [...others, ...triggers])),
  }
}

function sessionTriggers(sessionId: string): readonly NotifyTrigger[] {
  const known = useNotificationsStore.getState().triggers[sessionId]
  // Delayed, because state must not change while a menu renders.
  if (!known) queueMicrotask(() => notifications.loadTriggers(sessionId))
  return known ?? []
}
