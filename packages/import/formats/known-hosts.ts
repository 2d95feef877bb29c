/*
 * Reads a known_hosts file line by line into a draft, with one entry for each usable line, and
 * counts unusable ones as skipped.
 */
import { errorWithText } from '#core-model/error-text'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput } from '#services/context'
import { DraftBuilder, fileOf } from '../draft.ts'
import { linesOf, partsOf, portOf } from '../text.ts'

/** A file of another format has any words here. */
const KEY_TYPE = /^(?:sk-)?(?:ssh|ecdsa)-/
const MARKERS = ['cert-authority', 'revoked'] as const

/** Keeps patterns and hashed names unchanged. The keys are validated when they are saved. */
export async function parseKnownHosts(input: ImportInput): Promise<ImportDraft> {
  const draft = new DraftBuilder('known_hosts', input)
  for await (const [text, line] of linesOf(input.content)) {
    const fields = partsOf(text, /\s+/)
    if (!fields[0] || fields[0].startsWith('#')) continue
    const marker = MARKERS.find((name) => fields[0] === `@${name}`)
    // A known marker shifts the other fields by one. An unknown one stays in the place of the
    // pattern, so the real pattern lands in `keyType`, where a usual host name fails the test and
    // the line is skipped.
    const [hostPattern = '', keyType = '', publicKey, ...words] = fields.slice(marker ? 1 : 0)
    // "[host]:2222" gives 2222, and a pattern without such a port gives 22.
    const port = portOf(/^\[.+\]:(\d+)$/.exec(hostPattern)?.[1] ?? 22)
    const comment = words.join(' ')
    if (KEY_TYPE.test(keyType) && publicKey && port)
      draft.addKnownHost({
        hostPattern,
        port,
        keyType,
        publicKey,
        marker: marker ?? 'none',
        ...(comment && { comment }),
      })
    else draft.skip(errorWithText('IMPORT_knownHosts'), { ...fileOf(input), line })
  }
  return draft.finish()
}
