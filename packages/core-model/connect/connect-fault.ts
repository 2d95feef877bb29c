import { VelmarchError } from '../errors.ts'
import { interpolate } from '../i18n/messages.ts'
import type { ConnectFault } from './connect-progress.ts'
import { CONNECT_TEXT, type ConnectTextKey, REASONS } from './connect-text.ts'

type Params = Record<string, string | number>
type Translate = (key: ConnectTextKey, params: Params) => string

const SSH_PORT = 22

/** Checked without a schema, because a window needs this before its first frame and the schema library only later. */
const FIELD_TYPES: Record<keyof ConnectFault, 'string' | 'number' | 'boolean'> = {
  kind: 'string',
  variant: 'string',
  host: 'string',
  isProxy: 'boolean',
  address: 'string',
  port: 'number',
  user: 'string',
  credential: 'string',
  from: 'string',
  isFromProxy: 'boolean',
  said: 'string',
  raw: 'string',
}

export const faultError = (fault: ConnectFault, details?: object): VelmarchError =>
  VelmarchError.from({ code: fault.kind, message: faultText(fault), details: { ...details, fault } })

/** The fault in the details of an error, whichever process it comes from. */
export function faultOf(error: { details?: unknown } | undefined): ConnectFault | undefined {
  const { fault }: { fault?: unknown } = Object(error?.details)
  return isFault(fault) ? fault : undefined
}

function isFault(value: unknown): value is ConnectFault {
  const fields: Record<string, unknown> = { ...Object(value) }
  const types: Record<string, string> = FIELD_TYPES
  const isTyped = Object.entries(fields).every(([name, field]) => field === undefined || typeof field === types[name])
  return isTyped && fields['kind'] !== undefined && fields['host'] !== undefined
}

/** The reason, without the other side's words. */
export function faultReason(fault: ConnectFault, translate: Translate): { key: ConnectTextKey; params: Params } {
  const { host: label, address = label, port = SSH_PORT, user = '', credential = '', from: by = '' } = fault
  const host = fault.isProxy ? translate('passage.proxy', { label }) : label
  const from = fault.isFromProxy ? translate('passage.proxy', { label: by }) : by
  return { key: reasonKey(fault), params: { host, address, port, user, credential, from } }
}

/** The reason and the other side's words in one line. */
export function faultText(fault: ConnectFault, translate: Translate = english): string {
  const { key, params } = faultReason(fault, translate)
  const reason = translate(key, params)
  return fault.said ? translate('fail.said', { reason, said: fault.said.replace(/\s+/g, ' ') }) : reason
}

function reasonKey({ kind, variant, from, user }: ConnectFault): ConnectTextKey {
  if (kind === 'CONNECTION_LOST') return 'fail.titleLost'
  const variants = [variant, from && 'from', user && 'user'].map((name) => `${kind}_${name}`)
  return `reason.${[...variants, kind].find(isReason) ?? 'other'}`
}

type ReasonOf<Key> = Key extends `reason.${infer Kind}` ? Kind : never
const isReason = (kind: string): kind is ReasonOf<ConnectTextKey> => REASONS.has(kind)

const english: Translate = (key, params) => interpolate(CONNECT_TEXT[key], params)
