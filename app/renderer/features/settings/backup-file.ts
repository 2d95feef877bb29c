export const BACKUP_EXTENSION = '.velmarchbackup'
export const MIN_BACKUP_PASSWORD = 8
