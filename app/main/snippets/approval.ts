import type { SnippetApproval } from '#contract/ipc/views/fleet'
import { isSharedVault } from '#core-model/records/approvals'
import { isOwnWork, OWN_EDITS_META } from '#core-model/records/own-edits'
import { entityStamp, textHash } from '#core-model/records/stamps'
import type { Snippet } from '#core-model/snippets/snippets'
import { changeRecord, readRecord, withoutDeleted } from '#sessions/connect/ports'
import { findVault } from '#sessions/connect/vaults'
import { profileDeps } from '../container/session-deps.ts'
import type { ProfileContext } from '../context/context.ts'

const APPROVED_META = 'snippets.approved'

/**
 * A shared snippet runs from a shortcut, the palette or the command line, which do not show its text, only once the
 * person has approved that text on this device.
 */
export class SnippetApprovals {
  readonly #deps: ReturnType<typeof profileDeps>

  constructor(context: ProfileContext) {
    this.#deps = profileDeps(() => context.app)
  }

  /** Null if the person has approved or written this text. */
  async pending(snippet: Snippet): Promise<SnippetApproval | null> {
    const { meta, people, vaults } = this.#deps
    const vault = findVault(await vaults(), snippet.vaultId)
    if (!isSharedVault(vault)) return null
    const key = keyOf(snippet)
    if ((await readRecord(meta, APPROVED_META))[snippet.id] === key) return null
    const ownEdits = await readRecord(meta, OWN_EDITS_META)
    if (isOwnWork(ownEdits[snippet.id], undefined, entityStamp(snippet))) return null
    const { updatedBy } = snippet
    const isByOther = updatedBy !== undefined && updatedBy !== (await people.me())
    return { key, vaultName: vault!.name, changedBy: isByOther ? await people.name(updatedBy) : null }
  }

  async approve(snippetId: string, key: string): Promise<void> {
    const { entities, meta } = this.#deps
    await changeRecord(meta, APPROVED_META, async (approvals) => ({
      ...(await withoutDeleted(entities, approvals)),
      [snippetId]: key,
    }))
  }
}

/** A note that was approved for pasting must not run as a command later, and a macro may also send passwords. */
const keyOf = ({ script, kind = 'command' }: Snippet): string =>
  kind === 'command' ? textHash(script) : `${kind} ${textHash(script)}`
