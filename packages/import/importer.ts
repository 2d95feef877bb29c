import type { ImporterPort } from '#services/context'
import { toCsv } from './formats/csv.ts'
import { parseInWorker } from './parse-in-worker.ts'
import { toSshConfig } from './ssh-config/export.ts'

export const coreImport: ImporterPort = {
  parse: (kind, { glob, ...input }, read, signal) =>
    parseInWorker({ job: 'import', kind, input, hasGlob: glob !== undefined }, { read, glob, signal }),
  toCsv,
  toSshConfig,
}
