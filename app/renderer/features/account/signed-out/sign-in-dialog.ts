/** What one dialog of the signed-out page hands on to the next. */
export interface Shared {
  serverUrl: string
  email: string
  organization?: string
}

export type SignInDialogId = 'login' | 'signup' | 'sso' | 'passkey' | 'restore' | 'recover'

/** Every way into an account is a dialog that takes these. */
export interface SignInDialogProps {
  shared: Shared
  /** Fields that it does not name keep their value. */
  onShared: (change: Partial<Shared>) => void
  onClose: () => void
  /** The dialog has done its work. */
  onConnected: () => void
  onSwitch: (id: SignInDialogId) => void
}
