import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { CertificateView } from '../../../keys/key-facts.ts'

export type CertificateValues = Record<
  | 'keyId'
  | 'certificate'
  | 'principals'
  | 'validAfter'
  | 'validBefore'
  | 'serial'
  | 'keyIdField'
  | 'caFingerprintSha256',
  string
> &
  Pick<CertificateView, 'certType'>

export const NEW_CERTIFICATE: CertificateValues = {
  keyId: '',
  certificate: '',
  certType: 'user',
  principals: '',
  validAfter: '',
  validBefore: '',
  serial: '',
  keyIdField: '',
  caFingerprintSha256: '',
}

/** The details of a certificate as form values. */
export function valuesOf(parsed: InvokeAnswer<'keys.parseCert'>): Partial<CertificateValues> {
  const { certType, serial, caFingerprintSha256 } = parsed
  return {
    certType,
    serial,
    caFingerprintSha256,
    keyIdField: parsed.keyId,
    principals: parsed.principals.join(', '),
    validAfter: toLocalInput(parsed.validAfter),
    validBefore: toLocalInput(parsed.validBefore),
  }
}

export function recordFields({ principals, validAfter, validBefore, ...values }: CertificateValues) {
  return {
    ...values,
    principals: principals
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean),
    validAfter: fromLocalInput(validAfter),
    validBefore: fromLocalInput(validBefore),
  }
}

/** A later time does not fit into the field, and counts as no limit. */
const LATEST_INPUT = Date.UTC(9999, 0)

function toLocalInput(time: number): string {
  if (time === 0 || time > LATEST_INPUT) return ''
  return new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
}

const fromLocalInput = (text: string): number => (text === '' ? 0 : new Date(text).getTime())
