import type { ComponentType } from 'react'
import type { SignInDialogId, SignInDialogProps } from './sign-in-dialog.ts'

/** Only what stands here is offered. */
export const SIGN_IN_DIALOGS: Partial<Record<SignInDialogId, ComponentType<SignInDialogProps>>> = {}
