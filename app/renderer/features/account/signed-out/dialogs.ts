import type { ComponentType } from 'react'
import { RecoverDialog } from '../security/recovery/RecoverDialog.tsx'
import { LoginDialog } from './LoginDialog.tsx'
import { PasskeySignInDialog } from './PasskeySignInDialog.tsx'
import { RestoreDialog } from './RestoreDialog.tsx'
import type { SignInDialogId, SignInDialogProps } from './sign-in-dialog.ts'
import { SignupDialog } from './SignupDialog.tsx'
import { SsoDialog } from './SsoDialog.tsx'

/** Only dialogs in this table are offered. */
export const SIGN_IN_DIALOGS: Partial<Record<SignInDialogId, ComponentType<SignInDialogProps>>> = {
  login: LoginDialog,
  signup: SignupDialog,
  sso: SsoDialog,
  passkey: PasskeySignInDialog,
  restore: RestoreDialog,
  recover: RecoverDialog,
}
