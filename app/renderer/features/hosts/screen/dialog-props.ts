import type { QuickAddress } from '#core-model/connect/connect-input'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { Snippet } from '../../../workspace/snippets/sending.ts'
import type { Library } from '../model/browse.ts'
import type { Place } from '../model/placement.ts'

/** What a new host's editor starts with. */
export interface HostPrefill extends Pick<Host, 'address' | 'config'>, Partial<Pick<Host, 'label'>> {
  /** The way to the machine, if the host is made of a connection. Its jump hosts are saved with it. */
  jump?: QuickAddress[]
}

export interface ChosenHosts {
  hosts: readonly Host[]
  /** How many of them the list does not show. */
  hidden: number
}

/** The dialogs of the hosts screen and their props. */
interface DialogInputs {
  /** Without a host, creates one at `place`. */
  hostEditor: {
    host: Host | null
    place: Place
    prefill?: HostPrefill
    onCreated?: (host: Host) => void
    onDeleted?: () => void
  }
  groupEditor: { group: Group | null; place: Place }
  discover: { onSave: (prefill: HostPrefill) => void }
  tailscale: { place: Place }
  push: { hostIds: string[] }
  pull: { hostIds: string[] }
  inventory: {}
  installKey: { hostIds: string[] }
  runSnippet: { snippet: Snippet; hostIds: readonly string[] }
  tmux: { host: Host }
  tags: { onDeleted: (tagId: string) => void }
  bulkEdit: ChosenHosts
  moveToGroup: ChosenHosts & { onMove: (hosts: readonly Host[], target: Group | null) => void }
  moveCopy: ChosenHosts & { mode: 'move' | 'copy'; onDone: () => void }
  confirmSharing: {
    count: number
    /** Those that are saved already, and may log in with a key. */
    hosts: readonly Host[]
    vaultName: string
    jumpsLeft?: readonly Host[]
    onConfirm: () => void
  }
  confirmMove: { count: number; jumpsLeft: readonly Host[]; onConfirm: () => void }
  deleteHosts: ChosenHosts & { onDeleted: () => void }
  deleteGroup: { group: Group }
  connectMany: { hosts: readonly Host[] }
}

export type DialogKind = keyof DialogInputs

/**
 * A dialog is mounted only while it is open. `library` has the vaults that the screen shows, and stays current; for
 * records of all vaults, use the hooks. `onClose` does not close another dialog that has replaced this one.
 */
export type HostsDialogProps<Kind extends DialogKind> = DialogInputs[Kind] & { library: Library; onClose: () => void }

export type OpenDialog<Kinds extends DialogKind = DialogKind> = {
  [Kind in Kinds]: { kind: Kind; inputs: DialogInputs[Kind] }
}[Kinds]
