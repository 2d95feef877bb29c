/** The largest text file that the editor opens and saves. */
export const SFTP_TEXT_MAX_BYTES = 1_048_576
/** The longest text that is pasted as a key, and the largest key file that is read. */
export const KEY_INPUT_MAX_BYTES = 1_048_576
/** The largest remote file that is edited in a program of this computer. */
export const EDIT_MAX_BYTES = 20_971_520
