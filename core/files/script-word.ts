import { shellWord } from '#core-model/text/shell-quoting'
import { fileError } from './file-system.ts'
import { pathBytes } from './names.ts'

/** Quotes a path for a script. A command is text, so bytes that are not valid UTF-8 are escaped. */
export function word(path: string): string {
  if (path.includes('\0')) throw fileError('SFTP_FAILURE', path, 'Not a path')
  const pieces = path.split(/([\udc80-\udcff])/u)
  return pieces
    .map((piece, index) => (index % 2 ? `"$(printf '\\${pathBytes(piece)[0]!.toString(8)}')"` : shellWord(piece)))
    .join('')
}
