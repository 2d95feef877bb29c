/*
 * Reads the known_hosts file in the home folder into drafts, and returns an empty list instead of
 * failing.
 */
import { join } from 'node:path'
import { createLogger } from '#core-model/logger'
import { parseKnownHosts } from '#import/formats/known-hosts'
import type { KnownHostDraft } from '#services/known-hosts/known-host-drafts'
import { readChosenFile } from '../disk/read-chosen.ts'
import { ifMissing } from './glob.ts'
import { IMPORT_TEXT_MAX_BYTES } from './readers.ts'

const logger = createLogger('ssh-config-link')

/** What the person's `ssh` has in its own list of host keys. */
export async function knownToSsh(home: string): Promise<KnownHostDraft[]> {
  const path = join(home, '.ssh', 'known_hosts')
  try {
    // A missing file is read as empty text and causes no warning. Other read errors, like errors
    // from the parser, are logged below.
    const content = await readChosenFile(path, IMPORT_TEXT_MAX_BYTES).catch(ifMissing)
    return (await parseKnownHosts({ content: String(content ?? '') })).knownHosts
  } catch (error) {
    logger.warn('the known_hosts file could not be read', { error })
    return []
  }
}
