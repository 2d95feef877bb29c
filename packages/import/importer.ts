import { Worker } from 'node:worker_threads'
import { messageOf, VelmarchError } from '#core-model/errors'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { ImporterPort, ImportInput, ReadFile } from '#services/context'
import { validationError } from '#services/vault-rules'
import { toCsv } from './formats/csv.ts'
import type { ParseAnswer, ParseMessage, ParseRequest } from './parse-worker.ts'
import { toSshConfig } from './ssh-config/export.ts'

/** A file of a megabyte can demand hours. One with 20,000 hosts takes a few seconds. */
const LIMIT_MS = 60_000
const MAX_MEGABYTES = 1024

export const coreImport: ImporterPort = { parse, toCsv, toSshConfig }

/** Parses in a worker thread, because the file may have been made to hold up whoever reads it. */
async function parse(kind: ImportKind, { glob, ...input }: ImportInput, readFile: ReadFile): Promise<ImportDraft> {
  const workerData: ParseRequest = { kind, input, hasGlob: glob !== undefined }
  const worker = new Worker(new URL('./parse-worker.ts', import.meta.url), {
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEGABYTES },
  })
  const ask = { read: readFile, glob: async (pattern: string) => (await glob?.(pattern)) ?? [] }
  const { promise, resolve, reject } = Promise.withResolvers<ImportDraft>()
  const refuse = (): void => reject(validationError('The file is too complex to import'))
  const timer = setTimeout(refuse, LIMIT_MS)
  worker.on('message', (message: ParseMessage) => {
    if ('draft' in message) return resolve(message.draft)
    if ('code' in message) return reject(new VelmarchError(message.code, message.message, message.details))
    const { id, question, text } = message
    const answer = (given: ParseAnswer): void => worker.postMessage(given)
    ask[question](text).then(
      (value) => answer({ id, value }),
      (error: unknown) => answer({ id, problem: messageOf(error) }),
    )
  })
  // Out of memory, or a stack that nested data has exhausted.
  worker.once('error', refuse)
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    void worker.terminate()
  }
}
