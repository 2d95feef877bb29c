import { faultOf, faultText } from '#core-model/connect/connect-fault'
import { errorText, translateConnect } from './connect.ts'

interface ErrorDetail {
  message: string
  path?: string
  kind?: string
}

/** Accepts anything that was thrown, and the error records of the core. */
function describeError(error: unknown): ErrorDetail {
  if (typeof error !== 'object' || error === null) return { message: String(error) }
  const path = detailText(error, 'path')
  const kind = textAt(error, 'kind') ?? textAt(error, 'code')
  const message = textAt(error, 'message') ?? kind ?? ''
  return {
    message: error instanceof Error ? message : errorText({ ...error, message }),
    ...(path && { path }),
    ...(kind && { kind }),
  }
}

const formatErrorDetail = ({ message, path, kind }: ErrorDetail): string =>
  `${message}${path ? ` (${path})` : ''}${kind ? ` [${kind}]` : ''}`

/**
 * "Permission denied (/etc/shadow) [SFTP_PERMISSION_DENIED]", or who could not reach whom. Leaves out a path that the
 * message already contains.
 */
export function errorLine(error: unknown): string {
  const fault = faultOf(Object(error))
  if (fault) return faultText(fault, translateConnect)
  const { path, ...detail } = describeError(error)
  return formatErrorDetail(path && !detail.message.endsWith(path) ? { ...detail, path } : detail)
}

/** A text from an error's details. */
export const detailText = (error: unknown, name: string): string | undefined => textAt(memberOf(error, 'details'), name)

function textAt(record: unknown, name: string): string | undefined {
  const value = memberOf(record, name)
  return typeof value === 'string' ? value : undefined
}

/** A member of any value, or undefined if it has none of that name. */
export const memberOf = (record: unknown, name: string): unknown =>
  typeof record === 'object' && record !== null ? Reflect.get(record, name) : undefined
