import type { CertificateView, KeyView } from '../../../keys/key-facts.ts'

export const HOUR_SEC = 3600
const DEFAULT_MAX_VALIDITY_SEC = 7 * 24 * HOUR_SEC

export interface SignValues {
  certType: CertificateView['certType']
  principals: string
  hours: string
  keyId: string
  forceCommand: string
  sourceAddress: string
  extensions: string[]
  passphrase: string
}

/** The longest validity of a certificate that a key signs, or would sign as an authority. */
export const maxValiditySec = ({ ca }: KeyView): number => ca?.maxValiditySec ?? DEFAULT_MAX_VALIDITY_SEC

export const parsePrincipals = (text: string): string[] => [...new Set(text.match(/[^\s,]+/g))]

/** Leaves out a user's options for a host certificate, even if they were filled in before the type was changed. */
export function certificateFields(values: SignValues, subjectLabel: string) {
  const isUser = values.certType === 'user'
  return {
    certType: values.certType,
    principals: parsePrincipals(values.principals),
    validitySec: Number(values.hours) * HOUR_SEC,
    keyId: values.keyId.trim() || subjectLabel,
    forceCommand: isUser ? values.forceCommand.trim() : '',
    sourceAddress: isUser ? values.sourceAddress.replace(/\s/g, '') : '',
    extensions: isUser ? values.extensions : [],
  }
}
