/*
 * Defines the dialog requests and callbacks that the keychain screen shares with its rows and
 * detail panes, and builds the menu entries for one record. Most entries only ask the screen to
 * open a dialog; copying and the public key export run directly.
 */
import type { TFunction } from 'i18next'
import { invoke } from '../../bridge.ts'
import { type IdentityView, type KeyView, hasPublicKey, keyFileBaseName } from '../../keys/key-facts.ts'
import { copyText } from '../../kit/clipboard.ts'
import { pickSavePath } from '../../kit/file-dialogs.ts'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { type KeychainItem, type ListTab, TAB_OF } from './items.ts'

/** The open dialog of the screen. There is only one at a time. */
export type KeychainDialog =
  | { kind: 'generate' | 'import' | 'securityKey' | 'certificate' }
  | { kind: 'install' | 'export' | 'rename'; key: KeyView }
  | { kind: 'identity'; identity?: IdentityView }
  | { kind: 'delete'; items: KeychainItem[] }

/** Callbacks of the screen for its rows and detail panes. */
export interface KeychainActions {
  open: (dialog: KeychainDialog) => void
  reveal: (tab: ListTab, id: string) => void
  back: () => void
}

/** The menu of a row. A detail pane uses the same entries for its buttons. */
export function itemActions(
  item: KeychainItem,
  isReadOnly: boolean,
  { open }: KeychainActions,
  t: TFunction<'keychain'>,
): ActionEntry[] {
  // The dialog kind doubles as the entry id, so a menu must not hold two entries that open the
  // same kind.
  const opening = (label: string, dialog: KeychainDialog) => ({
    id: dialog.kind,
    label,
    onSelect: () => open(dialog),
  })
  // Trimming drops a line break at the end of the stored text before it reaches the clipboard.
  const copying = (label: string, text: string, done: string) => ({
    id: 'copy',
    label,
    onSelect: () => void copyText(text.trim(), done),
  })

  const actions: ActionEntry[] = []
  // A read-only identity opens the same dialog; only the label of the entry changes.
  if (item.type === 'identity')
    actions.push(opening(t(isReadOnly ? 'identities.view' : 'identities.edit'), { kind: 'identity', identity: item }))
  if (item.type === 'certificate')
    actions.push(copying(t('certificates.copy'), item.certificate, t('certificates.copied')))
  if (item.type === 'key' && hasPublicKey(item))
    actions.push(
      copying(t('keys.copyPublic'), item.publicKey, t('keys.copied')),
      opening(t('keys.installOnHost'), { kind: 'install', key: item }),
      { id: 'export-public', label: t('keys.exportPublic'), onSelect: () => void exportPublicKey(item, t) },
    )
  // Entries added above this line do not change the record and stay available in a view-only
  // vault. An entry that changes it, or that gives out the private key, belongs below.
  if (isReadOnly) return actions
  if (item.type === 'key') {
    // A key of type hardware gets no entry for exporting its private part, but it can still be
    // renamed and deleted.
    if (item.keyType !== 'hardware') actions.push(opening(t('keys.exportPrivate'), { kind: 'export', key: item }))
    actions.push(opening(t('keys.rename'), { kind: 'rename', key: item }))
  }
  // Delete is the last entry and marked as dangerous. The dialog takes a list because it also
  // serves deletion of a whole selection.
  return [...actions, { ...opening(t(`${TAB_OF[item.type]}.delete`), { kind: 'delete', items: [item] }), danger: true }]
}

export async function exportPublicKey({ id: keyId, label }: KeyView, t: TFunction<'keychain'>): Promise<void> {
  const title = t('keys.exportPublic')
  const filePath = await pickSavePath({
    title,
    defaultPath: `${keyFileBaseName(label)}.pub`,
    filters: [{ name: title, extensions: ['pub'] }],
  })
  // Without a chosen path nothing is exported and no message appears. The success toast depends on
  // the result of attempt, so a failed export does not announce a saved file.
  if (filePath && (await attempt(() => invoke('keys.exportPublic', { keyId, filePath }))))
    toast({ title: t('keys.publicSaved'), variant: 'success' })
}
