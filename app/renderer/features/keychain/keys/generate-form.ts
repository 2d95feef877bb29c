/*
 * Holds the values of the form that generates a key, checks them and turns them into the request
 * for the main process. Both the checks and the request look at the chosen type, so options left
 * over from another type neither block the form nor get sent.
 */
import type { TFunction } from 'i18next'
import type { InvokePayload } from '#contract/ipc/invoke'
import { utf8 } from '#core-model/bytes'
import { isSecurityKeyType } from '../../../keys/key-facts.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateKeyGenerate } from '../../../validation/forms.ts'

export type GenerateType = InvokePayload<'keys.generate'>['type']

export interface GenerateValues {
  label: string
  type: GenerateType
  bits: string
  comment: string
  passphrase: string
  application: string
  requireTouch: boolean
  verifyRequired: boolean
  resident: boolean
  user: string
  pin: string
}

/**
 * The empty bits suit ed25519, which has no entry in KEY_SIZES. A type with an entry needs a size
 * filled in, because Number('') would send 0.
 */
export const NEW_KEY: GenerateValues = {
  label: '',
  type: 'ed25519',
  bits: '',
  comment: '',
  passphrase: '',
  application: 'ssh:',
  requireTouch: true,
  verifyRequired: false,
  resident: false,
  user: '',
  pin: '',
}

export const KEY_SIZES: Partial<Record<GenerateType, { choices: string[]; usual: string }>> = {
  rsa: { choices: ['2048', '3072', '4096'], usual: '4096' },
  ecdsa: { choices: ['256', '384', '521'], usual: '256' },
}

/**
 * Counted in UTF-8 bytes, not characters: 16 letters 'ü' take 32 bytes and pass, 17 take 34 and
 * fail.
 */
const USER_MAX_BYTES = 32

export function generateErrors(values: GenerateValues, t: TFunction<'keychain'>) {
  const isOnDevice = isSecurityKeyType(values.type)
  // A field without an error gets a falsy value. The application 'ssh:' passes, as does
  // 'ssh:work', but 'ssh:my key' fails because of the space.
  return {
    application: isOnDevice && !/^ssh:\S*$/.test(values.application) && t('generate.applicationInvalid'),
    user: isOnDevice && values.resident && utf8(values.user).length > USER_MAX_BYTES && t('generate.userTooLong'),
    label: errorText(validateKeyGenerate(values).label),
  }
}

/** Sends only the options of the chosen key type; hidden fields keep their values. */
export function generateRequest(values: GenerateValues): InvokePayload<'keys.generate'> {
  // Spreading a falsy value adds nothing, so unused options are absent rather than empty. The user
  // is sent only along with resident.
  const { label, type, bits, comment, passphrase, application, requireTouch, verifyRequired, resident, user, pin } =
    values
  return {
    label: label.trim(),
    type,
    ...(KEY_SIZES[type] && { bits: Number(bits) }),
    ...(comment && { comment }),
    ...(passphrase && { passphrase }),
    ...(isSecurityKeyType(type) && {
      application,
      noTouchRequired: !requireTouch,
      verifyRequired,
      ...(resident && { resident, ...(user && { user }) }),
      ...(pin && { pin }),
    }),
  }
}
