/** The remote trash is a folder of this name in the home folder. */
const TRASH_DIR_NAME = '.velmarch-trash'

/** The code of a move that stopped at one entry. Its details name the path and the reason. */
export const TRASH_MOVE_FAILED = 'TRASH_MOVE_FAILED'

export const trashRoot = (home: string): string => `${home.replace(/(?<!\/)\/+$/, '')}/${TRASH_DIR_NAME}`

/** The trash folder itself counts as inside. */
export const isInTrash = (home: string, path: string): boolean => `${path}/`.startsWith(`${trashRoot(home)}/`)
