/*
 * Makes the hosts and the menu that gallery pages show. Each host is computed from its index
 * alone, so the list is the same on every load: index 300 gives "web-prod-301", an address ending
 * in 1 and 44, and no `osId`, because 300 % 7 is 6.
 */
import { OS_IDS } from '#core-model/hosts/os-catalogue'
import type { MenuEntry } from '../kit/layers/menu-entries.ts'
import { toast } from '../kit/layers/toast.ts'

const ROLES = ['web', 'db', 'cache', 'build', 'edge']

/** As many as an import may contain. */
export const HOSTS = Array.from({ length: 20_000 }, (_, index) => ({
  id: `host-${index}`,
  label: `${ROLES[index % ROLES.length]}-${index % 3 === 0 ? 'prod' : 'staging'}-${String(index + 1).padStart(2, '0')}`,
  address: `10.4.${index >> 8}.${index & 255}`,
  config: { username: 'deploy' },
  osId: index % 7 === 6 ? undefined : OS_IDS[index % OS_IDS.length],
}))

/**
 * Returns a handler, so nothing is shown until the entry is chosen.
 */
export const say = (title: string) => (): void => void toast({ title })

/**
 * Covers the variants of an entry: shortcut, description, disabled, separator, checked, submenu
 * and danger.
 */
export const MENU: MenuEntry[] = [
  { id: 'connect', label: 'Connect', shortcut: 'Ctrl+Enter', onSelect: say('Connect') },
  {
    id: 'files',
    label: 'Open files',
    description: 'Over SFTP, in a new tab',
    onSelect: say('Open files'),
  },
  { id: 'wake', label: 'Wake', disabled: true, onSelect: say('Wake') },
  { id: 'line', type: 'separator' },
  { id: 'star', label: 'Starred', checked: true, onSelect: say('Starred') },
  {
    id: 'move',
    label: 'Move to',
    submenu: ['Personal', 'Operations'].map((label) => ({ id: label, label, onSelect: say(label) })),
  },
  { id: 'delete', label: 'Delete', danger: true, shortcut: 'Del', onSelect: say('Delete') },
]
