import type { KeyView } from '../../keys/key-facts.ts'

export interface KeyDialogProps {
  keyRow: KeyView
  onClose: () => void
}

/** Of a dialog that saves an item. */
export interface EditorProps {
  /** Where a new item goes. */
  vaultId: string | undefined
  onSaved: (id: string) => void
  onClose: () => void
}
