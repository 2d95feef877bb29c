/*
 * Connects the application's import port to the parsers. Parsing runs in a worker thread, and the
 * lists of the draft come back as JSON texts that are joined here.
 */
import type { ImporterPort } from '#services/context'
import { toCsv } from './formats/csv.ts'
import { joinParts, parseInWorker } from './parse-in-worker.ts'
import { toSshConfig } from './ssh-config/export.ts'

export const coreImport: ImporterPort = {
  async parse(kind, { glob, ...input }, read, signal) {
    // A function cannot be cloned into a worker, so `glob` stays on this side and only its
    // presence is sent.
    const request = { job: 'import', kind, input, hasGlob: glob !== undefined } as const
    const draft = await parseInWorker(request, { read, glob, signal })
    return {
      ...draft,
      groups: await joinParts(draft.groups),
      hosts: await joinParts(draft.hosts),
      identities: await joinParts(draft.identities),
      keysToParse: await joinParts(draft.keysToParse),
      rules: await joinParts(draft.rules),
      knownHosts: await joinParts(draft.knownHosts),
      warnings: await joinParts(draft.warnings),
    }
  },
  toCsv,
  toSshConfig,
}
