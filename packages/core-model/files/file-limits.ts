/** The largest text file that the editor can open and save. */
export const SFTP_TEXT_MAX_BYTES = 1_048_576
/** The longest key that can be pasted, and the largest key file. */
export const KEY_INPUT_MAX_BYTES = 1_048_576
/** The largest remote file that can be edited in a program on this computer. */
export const EDIT_MAX_BYTES = 20_971_520
