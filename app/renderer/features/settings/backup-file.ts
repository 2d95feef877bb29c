import { isVelmarchError } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'

export const BACKUP_EXTENSION = '.velmarchbackup'
export const MIN_BACKUP_PASSWORD = 8

/** Says so if it was the password that did not open a backup. */
export function backupError(error: unknown): unknown {
  const isPassword = isVelmarchError(error, 'CRYPTO_DECRYPT_FAILED')
  return isPassword ? new Error(i18n.t('settings:importExport.wrongPassword')) : error
}
