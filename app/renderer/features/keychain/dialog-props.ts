import type { ReactNode } from 'react'
import type { KeyView } from '../../keys/key-facts.ts'

export interface KeyDialogProps {
  keyRow: KeyView
  onClose: () => void
}

/** Props of a dialog that saves an item. */
export interface EditorProps {
  /** The vault for a new item. */
  vaultId: string | undefined
  /** Chooses that vault. */
  vaultField: ReactNode
  onSaved: (id: string) => void
  onClose: () => void
}
