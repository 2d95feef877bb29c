import { joinParts, parseInWorker } from '../../parse-in-worker.ts'
import type { Change } from '../edit.ts'
import type { ConfigReader, LinkedHost, ParsedConfig } from '../linked.ts'

/** Many times what a change takes in a file with 20,000 hosts. */
const CHANGE_MS = 5000
const EDIT_MS = 60_000

export interface LinkedConfig extends ParsedConfig {
  /** The content of all files that were read, by path. */
  files: Map<string, string>
}

/** Parses the person's own ssh_config and the files that it includes. */
export async function readLinkedConfig(path: string, reader: ConfigReader): Promise<LinkedConfig> {
  const files = new Map<string, string>()
  const read = async (name: string) => {
    const text = await reader.read(name)
    if (text !== null) files.set(name, text)
    return text
  }
  const { hosts, ...config } = await parseInWorker(
    { job: 'link', path },
    { read, glob: (pattern) => reader.glob(pattern) },
  )
  return { ...config, files, hosts: await joinParts<LinkedHost>(hosts) }
}

/** Applies the changes to the text of the file. `refusal` is the reason if one of them could not be written. */
export const editLinkedConfig = (path: string, text: string, changes: readonly Change[], reader: ConfigReader) =>
  parseInWorker(
    { job: 'edit', path, text, changes },
    { read: (name) => reader.read(name), glob: (pattern) => reader.glob(pattern) },
    EDIT_MS + changes.length * CHANGE_MS,
  )
