import { useState } from 'react'
import { validateServerUrl } from '#core-model/account/server-url'
import { errorTexts } from '../../../validation/error-text.ts'
import { validateEmail } from '../../../validation/fields.ts'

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

type Name = 'serverUrl' | 'email'

/** Fields for the server and email address, which are kept when one dialog replaces another. */
export function useSharedFields({ shared, onShared }: Pick<SignInDialogProps, 'shared' | 'onShared'>) {
  const [atOpening] = useState(shared)
  const firstEmpty = (['serverUrl', 'email'] as const).find((name) => atOpening[name] === '')
  return {
    errors: errorTexts({ serverUrl: validateServerUrl(shared.serverUrl), email: validateEmail(shared.email) }),
    /** The trimmed values to send. */
    values: { serverUrl: shared.serverUrl.trim(), email: shared.email.trim() },
    isChanged: shared.serverUrl !== atOpening.serverUrl || shared.email !== atOpening.email,
    /** Whether both were filled in when the dialog opened: the focus then belongs in the next field. */
    isFilled: firstEmpty === undefined,
    bind: (name: Name) => ({
      value: shared[name],
      onValueChange: (value: string) => onShared({ [name]: value }),
      autoFocus: name === firstEmpty,
    }),
  }
}
