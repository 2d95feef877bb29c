import { KeyInstallDialog } from '../../keys/KeyInstallDialog.tsx'
import type { KeychainActions, KeychainDialog } from './actions.ts'
import { CertificateEditor } from './certificates/CertificateEditor.tsx'
import { DeleteDialog } from './DeleteDialog.tsx'
import { IdentityEditor } from './identities/IdentityEditor.tsx'
import type { ListTab } from './items.ts'
import { KeyExportDialog } from './keys/KeyExportDialog.tsx'
import { KeyGenerateEditor } from './keys/KeyGenerateEditor.tsx'
import { KeyImportEditor } from './keys/KeyImportEditor.tsx'
import { RenameKeyDialog } from './keys/RenameKeyDialog.tsx'
import { SecurityKeyLoadDialog } from './keys/SecurityKeyLoadDialog.tsx'

interface OpenDialogProps extends Pick<KeychainActions, 'reveal'> {
  dialog: KeychainDialog
  vaultId: string | undefined
  onDeleted: () => void
  onClose: () => void
}

/** A dialog is mounted only while it is open, so that no passphrase, PIN or key text stays in memory after it. */
export function OpenDialog({ dialog, vaultId, reveal, onDeleted, onClose }: OpenDialogProps) {
  const adding = (tab: ListTab) => ({ vaultId, onClose, onSaved: (id: string) => reveal(tab, id) })
  switch (dialog.kind) {
    case 'generate':
      return <KeyGenerateEditor {...adding('keys')} />
    case 'import':
      return <KeyImportEditor {...adding('keys')} />
    case 'securityKey':
      return <SecurityKeyLoadDialog {...adding('keys')} />
    case 'identity':
      return <IdentityEditor {...adding('identities')} identity={dialog.identity} />
    case 'certificate':
      return <CertificateEditor {...adding('certificates')} />
    case 'install':
      return <KeyInstallDialog keyId={dialog.key.id} onClose={onClose} />
    case 'export':
      return <KeyExportDialog keyRow={dialog.key} onClose={onClose} />
    case 'rename':
      return <RenameKeyDialog keyRow={dialog.key} onClose={onClose} />
    case 'delete':
      return <DeleteDialog items={dialog.items} onDeleted={onDeleted} onClose={onClose} />
  }
}
