import { parentPort, workerData } from 'node:worker_threads'
import { VelmarchError } from '#core-model/errors'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { ImportInput } from '#services/context'
import { validationError } from '#services/vault-rules'
import { parseImport } from './parse.ts'

export interface ParseRequest {
  kind: ImportKind
  input: Omit<ImportInput, 'glob'>
  hasGlob: boolean
}

export type ParseMessage =
  | { id: number; question: 'read' | 'glob'; text: string }
  | { draft: ImportDraft }
  | { code: string; message: string; details?: unknown }
export type ParseAnswer = { id: number; value: string | string[] | null } | { id: number; problem: string }

/** All that the lists of a draft can hold. More is in a single field, and would hold up everyone who checks the draft. */
const MAX_VALUES = 2_000_000

const port = parentPort!
const waiting = new Map<number, PromiseWithResolvers<never>>()
let lastId = 0
const post = (message: ParseMessage): void => port.postMessage(message)

port.on('message', (answer: ParseAnswer) => {
  const asked = waiting.get(answer.id)
  waiting.delete(answer.id)
  if ('problem' in answer) asked?.reject(new Error(answer.problem))
  else asked?.resolve(answer.value as never)
})

function ask<Answer>(question: 'read' | 'glob', text: string): Promise<Answer> {
  const asked = Promise.withResolvers<never>()
  const id = ++lastId
  waiting.set(id, asked)
  post({ id, question, text })
  return asked.promise
}

function checkSize(draft: ImportDraft): void {
  let values = 0
  const count = (value: unknown): void => {
    if (++values > MAX_VALUES) throw validationError('The file holds too much to import')
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(count)
  }
  count(draft)
}

const { kind, input, hasGlob } = workerData as ParseRequest
try {
  const glob = hasGlob ? { glob: (pattern: string) => ask<string[]>('glob', pattern) } : {}
  const draft = await parseImport(kind, { ...input, ...glob }, (path) => ask<string | null>('read', path))
  checkSize(draft)
  post({ draft })
} catch (error) {
  if (!(error instanceof VelmarchError)) throw error
  post(error.toJSON())
}
