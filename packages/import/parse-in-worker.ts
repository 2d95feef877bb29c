import { Worker } from 'node:worker_threads'
import { errorWithText } from '#core-model/error-text'
import { messageOf, VelmarchError } from '#core-model/errors'
import { mapInSlices } from '#store/time-slice'
import type { ParseAnswer, ParseJobs, ParseMessage, ParseRequest, Parts } from './parse-worker.ts'

/** A file of a megabyte can demand hours. One with 20,000 hosts takes a few seconds. */
const LIMIT_MS = 60_000
const MAX_MEGABYTES = 1024

interface ParseOptions {
  read?: (path: string) => Promise<string | null>
  glob?: ((pattern: string) => Promise<string[]>) | undefined
  signal?: AbortSignal | undefined
}

/** Parses in a worker thread, because the file may have been made to hold up whoever reads it. */
export async function parseInWorker<Job extends keyof ParseJobs>(
  request: ParseRequest & { job: Job },
  { read, glob, signal }: ParseOptions = {},
  limitMs = LIMIT_MS,
): Promise<ParseJobs[Job]> {
  signal?.throwIfAborted()
  const worker = new Worker(new URL('./parse-worker.ts', import.meta.url), {
    workerData: request,
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEGABYTES },
  })
  const ask = {
    read: async (path: string) => (await read?.(path)) ?? null,
    glob: async (pattern: string) => (await glob?.(pattern)) ?? [],
  }
  const { promise, resolve, reject } = Promise.withResolvers<ParseJobs[Job]>()
  const refuse = (): void => reject(errorWithText('VALIDATION_importComplex'))
  const timer = setTimeout(refuse, limitMs)
  const cancel = (): void => reject(signal?.reason)
  signal?.addEventListener('abort', cancel)
  worker.on('message', (message: ParseMessage<Job>) => {
    if ('result' in message) return resolve(message.result)
    if ('code' in message) return reject(VelmarchError.from(message))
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
    signal?.removeEventListener('abort', cancel)
    void worker.terminate()
  }
}

export async function joinParts<Item>(parts: Parts): Promise<Item[]> {
  return (await mapInSlices(parts, (part): Item[] => JSON.parse(part))).flat()
}
