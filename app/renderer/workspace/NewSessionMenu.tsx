/*
 * Builds the menu for starting sessions, the button that opens it and the entry for serial lines.
 * The menu's open state is held here and handed to the hooks for shells and serial support, so
 * what they load can depend on whether the menu is showing. Entries tied to an action appear only
 * while that action is registered, and the finished list goes to Menu, which reports opening and
 * closing back through setOpen.
 */
import { type ReactElement, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ActionId } from '#core-model/settings/shortcuts'
import { hasAction, runAction } from '../commands/actions.ts'
import { shortcutHintOf } from '../commands/shortcuts.ts'
import { Button } from '../kit/controls/Button.tsx'
import { ChevronIcon, PlusIcon } from '../kit/icons.tsx'
import type { ActionEntry, MenuEntry } from '../kit/layers/menu-entries.ts'
import { Menu, type MenuProps } from '../kit/layers/Menu.tsx'
import { useAppInfo } from '../state/queries.ts'
import { useSettings } from '../state/settings.ts'
import { openDialog } from './dialogs.ts'
import { shellValue, useLocalShells } from './local-shells.ts'
import { openLocalTerminal } from './open-local.ts'
import { openJoinShare } from './share/shares.ts'

/** Everything that can be started. Entries run the same actions as the shortcuts. */
export function NewSessionMenu({ trigger, align }: { trigger: ReactElement; align?: MenuProps['align'] }) {
  const { t } = useTranslation('sessions')
  const [isOpen, setOpen] = useState(false)
  const { settings } = useSettings()
  const shells = useLocalShells(isOpen)
  const serial = useSerialEntry(isOpen)

  // Returns a list of one entry or none, so that callers can spread it and an unavailable action
  // leaves no gap.
  const action = (id: ActionId, label: string): ActionEntry[] =>
    hasAction(id) ? [{ id, label, shortcut: shortcutHintOf(settings, id), onSelect: () => runAction(id) }] : []
  // The whole list of shells goes to shellValue along with the chosen one, so the value passed on
  // is worked out against its siblings.
  const inShell = shells.map((shell) => ({
    id: `local-${shell.id}`,
    label: shell.name,
    onSelect: () => openLocalTerminal(shellValue(shell, shells)),
  }))
  // The submenu appears only from two shells on, since with one there is nothing to choose. The
  // second separator has the same condition as the SFTP entry below it, as the menu would
  // otherwise end in a bare line.
  const items: MenuEntry[] = [
    ...action('tab.new', t('menu.connect')),
    ...action('terminal.local', t('menu.local')),
    ...(shells.length > 1 ? [{ id: 'local-shells', label: t('menu.localWith'), submenu: inShell }] : []),
    serial,
    { id: 'workspaces', label: t('menu.workspaces'), onSelect: () => openDialog({ kind: 'templates' }) },
    { id: 's1', type: 'separator' },
    { id: 'join', label: t('menu.join'), onSelect: openJoinShare },
    ...(hasAction('sftp.new') ? [{ id: 's2', type: 'separator' } as const] : []),
    ...action('sftp.new', t('menu.sftp')),
  ]
  return <Menu trigger={trigger} align={align} items={items} open={isOpen} onOpenChange={setOpen} />
}

export function NewSessionButton() {
  const { t } = useTranslation('sessions')
  return (
    <NewSessionMenu
      align="end"
      trigger={
        <Button variant="primary">
          <PlusIcon />
          {t('newSession')}
          <ChevronIcon direction="down" className="-mr-1 size-3.5" />
        </Button>
      }
    />
  )
}

/** Until the core has started, it is assumed to support serial lines. Asked only while the entry is shown. */
export function useSerialEntry(isShown = true): ActionEntry {
  const { t } = useTranslation('terminal')
  const { data: info } = useAppInfo(isShown)
  // Serial counts as unsupported only once a core version is known and its capabilities lack
  // "serial". While the info is still loading, the version is undefined and the entry stays
  // enabled.
  const isUnsupported = Boolean(info?.coreVersion) && !info?.capabilities.includes('serial')
  return {
    id: 'serial',
    label: t('serial.entry'),
    description: t(isUnsupported ? 'serial.unsupported' : 'serial.entryHint'),
    disabled: isUnsupported,
    // The entry goes through the action registry but, unlike those built by the menu's helper, is
    // listed without asking hasAction first.
    onSelect: () => runAction('terminal.serial'),
  }
}
