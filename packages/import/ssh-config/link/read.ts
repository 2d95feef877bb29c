import { mapInSlices } from '#store/time-slice'
import { parseInWorker } from '../../parse-in-worker.ts'
import type { ConfigReader, LinkedHost, ParsedConfig } from '../linked.ts'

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
  const parts = await mapInSlices(hosts, (part): LinkedHost[] => JSON.parse(part))
  return { ...config, files, hosts: parts.flat() }
}
