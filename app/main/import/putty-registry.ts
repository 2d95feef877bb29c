import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import { PUTTY_SESSIONS_KEY } from '#import/formats/putty'
import { makePrivateFolder, removeFolder } from '../disk/private-folder.ts'
import { decodeText } from './readers.ts'
import { runTool } from './run-tool.ts'

/** The saved sessions of this Windows account, as the text of a registry export. */
export async function readPuttySessions(platform: string, env = process.env, run = runTool): Promise<string> {
  if (platform !== 'win32') throw errorWithText('VALIDATION_puttyRegistry')
  const tool = win32.join(env['SystemRoot'] ?? env['windir'] ?? 'C:\\Windows', 'System32', 'reg.exe')
  const folder = await makePrivateFolder(tmpdir(), 'velmarch-putty-')
  const file = join(folder, 'putty-sessions.reg')
  try {
    await run(tool, ['export', `HKCU\\${PUTTY_SESSIONS_KEY}`, file, '/y']).catch((error: { code?: unknown }) => {
      if (typeof error.code !== 'number') throw error
      throw errorWithText('NOT_FOUND_putty')
    })
    return decodeText(await readFile(file))
  } finally {
    // A failure to clean up does not affect the import.
    await removeFolder(folder).catch(() => {})
  }
}
