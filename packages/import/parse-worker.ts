/*
 * Runs one parsing job in a worker thread. The request comes in `workerData`, and the outcome
 * leaves as one message with a result or a known error. When a parser needs a file or a glob, a
 * numbered question goes to the parent thread, and its promise waits in a map until the answer
 * with the same id arrives. The lists of import and link jobs are measured, then sent as JSON
 * texts.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { errorWithText } from '#core-model/error-text'
import { internalError, VelmarchError } from '#core-model/errors'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { ImportInput } from '#services/context'
import { parseImport } from './parse.ts'
import { applyChanges, type Change } from './ssh-config/edit.ts'
import { connectionOf, type ParsedConfig, parseLinkedConfig } from './ssh-config/linked.ts'

/** A list in JSON, some hundred elements in each text: to take over all at once would hold up the event loop. */
export type Parts = string[]
/**
 * Only fields that hold arrays become texts; the others keep their type.
 */
type InParts<Result> = { [Name in keyof Result]: Result[Name] extends unknown[] ? Parts : Result[Name] }

/** What can be parsed, and its result. */
export interface ParseJobs {
  import: InParts<ImportDraft>
  link: Omit<ParsedConfig, 'hosts'> & { hosts: Parts }
  edit: Awaited<ReturnType<typeof applyChanges>>
}

export type ParseRequest =
  | { job: 'import'; kind: ImportKind; input: Omit<ImportInput, 'glob'>; hasGlob: boolean }
  | { job: 'link'; path: string }
  | { job: 'edit'; path: string; text: string; changes: readonly Change[] }

export type ParseMessage<Job extends keyof ParseJobs> =
  | { id: number; question: 'read' | 'glob'; text: string }
  | { result: ParseJobs[Job] }
  | { code: string; message: string; details?: unknown }
export type ParseAnswer = { id: number; value: string | string[] | null } | { id: number; problem: string }

/** All that the lists of a draft can hold. More is in a single field, and would hold up everyone who reads the result. */
const MAX_VALUES = 2_000_000
const PART_LENGTH = 500

const port = parentPort!
/**
 * Typed `never` so that one map can hold the promises of both kinds of question.
 */
const waiting = new Map<number, PromiseWithResolvers<never>>()
let lastId = 0
const post = (message: ParseMessage<keyof ParseJobs>): void => port.postMessage(message)

port.on('message', (answer: ParseAnswer) => {
  const asked = waiting.get(answer.id)
  waiting.delete(answer.id)
  // A failed read or glob thus reaches the parser as an exception at its `await`.
  if ('problem' in answer) asked?.reject(internalError('VALIDATION', answer.problem))
  else asked?.resolve(answer.value as never)
})

function ask<Answer>(question: 'read' | 'glob', text: string): Promise<Answer> {
  const asked = Promise.withResolvers<never>()
  const id = ++lastId
  waiting.set(id, asked)
  post({ id, question, text })
  return asked.promise
}

const read = (path: string) => ask<string | null>('read', path)
const glob = (pattern: string) => ask<string[]>('glob', pattern)

async function parse(request: ParseRequest): Promise<ParseJobs[keyof ParseJobs]> {
  if (request.job === 'edit') {
    const { path: main, text: original, changes } = request
    return applyChanges(original, changes, async (text, name) => {
      // Earlier changes exist only in memory, so the main file is answered from the edited text
      // and just the other files are read.
      const reader = { read: async (path: string) => (path === main ? text : read(path)), glob }
      const { hosts } = await parseLinkedConfig(main, reader, [name])
      return connectionOf(hosts[0]!)
    })
  }
  if (request.job === 'link') {
    const { hosts, ...config } = await parseLinkedConfig(request.path, { read, glob })
    checkSize(hosts)
    return { ...config, hosts: inParts(hosts) }
  }
  const { kind, input, hasGlob } = request
  // Without a glob function the parent would answer with an empty list, so the parser gets `glob`
  // only if there is one and can tell the two cases apart.
  const draft = await parseImport(kind, { ...input, ...(hasGlob && { glob }) }, read)
  checkSize(draft)
  return {
    ...draft,
    groups: inParts(draft.groups),
    hosts: inParts(draft.hosts),
    identities: inParts(draft.identities),
    keysToParse: inParts(draft.keysToParse),
    rules: inParts(draft.rules),
    knownHosts: inParts(draft.knownHosts),
    warnings: inParts(draft.warnings),
  }
}

/**
 * With 1,200 elements, the indexes 0 to 499, 500 to 999 and 1000 to 1199 give three texts. The
 * order is kept, and an empty list gives no texts.
 */
function inParts(list: readonly unknown[]): Parts {
  const parts = Map.groupBy(list.entries(), ([index]) => Math.floor(index / PART_LENGTH))
  return Array.from(parts.values(), (part) => JSON.stringify(part.map(([, element]) => element)))
}

/**
 * Counts containers as well as what they hold: `{ a: [1, 2] }` has four values. A string counts as
 * one, however long it is.
 */
function checkSize(result: unknown): void {
  let values = 0
  const count = (value: unknown): void => {
    // Throwing ends the walk at the first value over the limit, so an oversized result is not
    // visited to its end.
    if (++values > MAX_VALUES) throw errorWithText('VALIDATION_importComplex')
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(count)
  }
  count(result)
}

try {
  post({ result: await parse(workerData as ParseRequest) })
} catch (error) {
  // Any other error ends the thread, and the parent reports it through its `error` listener.
  if (!(error instanceof VelmarchError)) throw error
  // Sent as plain data, because cloning would lose the error's class; the parent builds the error
  // again.
  post(error.toJSON())
}
