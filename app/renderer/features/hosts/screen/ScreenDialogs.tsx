/*
 * Draws the one dialog that the screen state holds. ScreenDialogs takes the kind and inputs from
 * `dialog`, and draw finds the component for that kind and hands it the inputs with the current
 * library. Closing goes back through `set`, so the screen state alone decides what is open.
 */
import { type JSXElementConstructor, Suspense } from 'react'
import { lazyNamed } from '../../../frame/lazy.ts'
import {
  ConfirmConnectMany,
  ConfirmDeleteGroup,
  ConfirmDeleteHosts,
  ConfirmSharing,
} from '../organize/Confirmations.tsx'
import type { DialogKind, HostsDialogProps, OpenDialog } from './dialog-props.ts'
import type { Screen } from './screen.ts'

const DIALOGS: { [Kind in DialogKind]: JSXElementConstructor<HostsDialogProps<Kind>> } = {
  hostEditor: lazyNamed(() => import('../editor/host/HostEditor.tsx'), 'HostEditor'),
  groupEditor: lazyNamed(() => import('../editor/group/GroupEditor.tsx'), 'GroupEditor'),
  discover: lazyNamed(() => import('../find/DiscoverDialog.tsx'), 'DiscoverDialog'),
  tailscale: lazyNamed(() => import('../find/TailscaleImportDialog.tsx'), 'TailscaleImportDialog'),
  push: lazyNamed(() => import('../fleet/PushFileDialog.tsx'), 'PushFileDialog'),
  pull: lazyNamed(() => import('../fleet/PullFileDialog.tsx'), 'PullFileDialog'),
  inventory: lazyNamed(() => import('../fleet/InventoryDialog.tsx'), 'InventoryDialog'),
  installKey: lazyNamed(() => import('../../../keys/KeyInstallDialog.tsx'), 'KeyInstallDialog'),
  tmux: lazyNamed(() => import('../tmux/TmuxPickerDialog.tsx'), 'TmuxPickerDialog'),
  tags: lazyNamed(() => import('../organize/TagManager.tsx'), 'TagManager'),
  bulkEdit: lazyNamed(() => import('../organize/BulkEditDialog.tsx'), 'BulkEditDialog'),
  moveToGroup: lazyNamed(() => import('../organize/MoveToGroupDialog.tsx'), 'MoveToGroupDialog'),
  moveCopy: lazyNamed(() => import('../organize/MoveCopyDialog.tsx'), 'MoveCopyDialog'),
  confirmSharing: ConfirmSharing,
  deleteHosts: ConfirmDeleteHosts,
  deleteGroup: ConfirmDeleteGroup,
  connectMany: ConfirmConnectMany,
}

export function ScreenDialogs({ screen: { dialog, library, set } }: { screen: Screen }) {
  // Compares with the dialog of this render, since one dialog may open another before it closes
  // itself. The newer one then stays, because an empty patch changes nothing.
  const onClose = () => set((current) => (current.dialog === dialog ? { dialog: undefined } : {}))
  // There is no fallback, so nothing shows while the code of a lazy dialog loads.
  return <Suspense>{dialog && draw(dialog, library, onClose)}</Suspense>
}

function draw<Kind extends DialogKind>(
  { kind, inputs }: OpenDialog<Kind>,
  library: Screen['library'],
  onClose: () => void,
) {
  // Kind ties the component to its inputs. Over the plain union of kinds, TypeScript could not
  // match the two.
  const Dialog: JSXElementConstructor<HostsDialogProps<Kind>> = DIALOGS[kind]
  return <Dialog key={kind} {...inputs} library={library} onClose={onClose} />
}
