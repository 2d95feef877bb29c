/** The remote trash is a folder with this name in the home folder. */
const TRASH_DIR_NAME = '.velmarch-trash'

/** The error code if a file could not be moved. The details have its path and the reason. */
export const TRASH_MOVE_FAILED = 'TRASH_MOVE_FAILED'

export const trashRoot = (home: string): string => `${home.replace(/(?<!\/)\/+$/, '')}/${TRASH_DIR_NAME}`

/** Also true for the trash folder itself. */
export const isInTrash = (home: string, path: string): boolean => `${path}/`.startsWith(`${trashRoot(home)}/`)
