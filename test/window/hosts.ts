/*
 * Opens the hosts screen on records held in memory, and finds what a test acts on in the rendered
 * page. The simulated main process answers lists and single reads from the same rows, and resolves
 * a host against the hosts and groups among the records. Entries, menus and toasts can be looked
 * up once the window is open.
 */
import { expect } from 'vitest'
import { page } from 'vitest/browser'
import type { Group, Host, Tag } from '#core-model/hosts/hosts'
import type { Identity, SshKey } from '#core-model/keys/credentials'
import type { Snippet } from '#core-model/snippets/snippets'
import { resolveHostConfig } from '#core-model/hosts/resolve-host'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import '../../app/renderer/features/hosts/index.ts'
import { registerTabRenderer } from '../../app/renderer/frame/registry.ts'
import { useToastStore } from '../../app/renderer/kit/layers/toast.ts'
import { contextOf, makeLibrary } from '../profile/library.ts'
import type { Answers } from './bridge.ts'
import { forThisTest, openWindow } from './frame.tsx'

/**
 * Draws new ids on each call, so tests refer to the exported vaults and not to literal ids. The
 * fields come last, which lets a local vault replace the generated teamId with null.
 */
const vault = (name: string, fields: Partial<Vault>): Vault => ({
  id: newId(),
  name,
  kind: 'team',
  teamId: newId(),
  permission: 'edit',
  keyVersion: 1,
  loggingEnabled: false,
  rotationRequired: false,
  ...fields,
})

export const PERSONAL = vault('Personal', { kind: 'local', teamId: null, permission: 'owner' })
export const TEAM = vault('Team', {})
export const VIEWED = vault('Viewed', { permission: 'view' })

/** Opens the hosts screen and waits until it has loaded these records. Terminals get panes, but no sessions. */
export async function openHostsScreen(
  records: readonly (Host | Group | Tag | Snippet | Identity | SshKey)[],
  answers: Answers = {},
) {
  // These shallow copies are made once: a field that a test assigns to a record later does not
  // show up in the lists.
  const rows = records.map((record) => ({ ...record, revision: 0, dirty: false, localOnly: false }))
  const hosts = records.filter((record) => record.type === 'host')
  // Only hosts and groups come from the records; the rest of the context is that of
  // makeLibrary(0).
  const context = contextOf({ ...makeLibrary(0), hosts, groups: records.filter((record) => record.type === 'group') })
  // Registered before the window opens, so that a tab finds its renderer from the first render on.
  forThisTest(registerTabRenderer(() => null))
  const main = await openWindow({
    'vaults.list': () => [PERSONAL, TEAM, VIEWED],
    'entities.list': ({ type }) => rows.filter((row) => row.type === type),
    'entities.get': ({ id }) => rows.find((row) => row.id === id) ?? null,
    'hosts.resolve': ({ hostId }) =>
      resolveHostConfig(
        hosts.find(({ id }) => id === hostId)!,
        context,
      ),
    ...answers,
  })
  // The list is marked as busy while it loads, so looking up an entry earlier could miss it.
  await expect.element(page.getByLabelText('Hosts and groups')).not.toHaveAttribute('aria-busy')
  return main
}

/** The card or row of a folder or host. For a screen reader, the address and state of a host follow its name. */
export const entry = (name: string) =>
  page.getByLabelText('Hosts and groups').getByRole('option', { name: new RegExp(`^${RegExp.escape(name)}(,|$)`) })

/**
 * The menu item is searched on the whole page, and by a part of its name, so the label must fit
 * just one open item.
 */
export async function chooseInMenu(name: string, label: string): Promise<void> {
  await entry(name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: label }).click()
}

/**
 * Undefined while there is no toast.
 */
export const lastToast = () => useToastStore.getState().toasts.at(-1)
