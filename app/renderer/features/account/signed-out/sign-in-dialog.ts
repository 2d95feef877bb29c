/** Values that are kept when one dialog of the signed-out page replaces another. */
export interface Shared {
  serverUrl: string
  email: string
  organization?: string
}

export type SignInDialogId = 'login' | 'signup' | 'sso' | 'passkey' | 'restore' | 'recover'

/** The props of every dialog that signs in or registers. */
export interface SignInDialogProps {
  shared: Shared
  /** Omitted fields keep their value. */
  onShared: (change: Partial<Shared>) => void
  onClose: () => void
  /** Called when the dialog is done. */
  onConnected: () => void
  onSwitch: (id: SignInDialogId) => void
}
