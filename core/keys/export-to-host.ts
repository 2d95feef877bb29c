/*
 * Adds a public key to the `authorized_keys` file of a connected host over SFTP. The key line is
 * parsed before SFTP is opened, so an invalid one fails early, and the session is closed whether
 * or not the change succeeds.
 */
import type { Area } from '../area.ts'
import { readContents, writeContents } from '../files/contents.ts'
import { fileError, type FileSystem, unlessMissing } from '../files/file-system.ts'
import { openSftp } from '../sftp/open.ts'
import type { Connections } from '../ssh/connections.ts'
import { publicLine } from './key-types.ts'
import { type PublicLine, readPublicLine } from './public-line.ts'

const LARGEST_FILE = 4 * 1024 * 1024

export function keyExport(connections: Connections): Area {
  return {
    methods: {
      async 'keys.exportToHost'({ connId, publicKey }, { signal }) {
        const key = readPublicLine(publicKey)
        const { files, close } = await openSftp(connections.get(connId), undefined, signal)
        return { added: await authorize(files, key).finally(close) }
      },
    },
  }
}

/** Only appends. Returns false if the key is already there, with any comment or options. */
async function authorize(files: FileSystem, { blob, comment }: PublicLine): Promise<boolean> {
  const folder = files.paths.join(files.home, '.ssh')
  const path = files.paths.join(folder, 'authorized_keys')
  if (!(await unlessMissing(files.stat(folder)))) await files.mkdir(folder, 0o700)
  const existing = await unlessMissing(readContents(files, path, 0, LARGEST_FILE))
  // The key could stand behind the cut, and would then be added twice.
  if (existing?.truncated) throw fileError('SFTP_FAILURE', path, 'The file is too large')
  const text = existing?.bytes.toString() ?? ''
  // Options may precede the key, so each word is compared. Commented lines are left out: a
  // disabled key counts as absent.
  const words = text.split('\n').flatMap((line) => (/^\s*#/.test(line) ? [] : line.split(/\s+/)))
  if (words.includes(blob.toString('base64'))) return false
  // Without the line break, the key would become part of an unfinished last line.
  const addition = `${text === '' || text.endsWith('\n') ? '' : '\n'}${publicLine(blob, comment)}\n`
  await writeContents(files, path, Buffer.from(addition), 'append', existing ? undefined : 0o600)
  return true
}
