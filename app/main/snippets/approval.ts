import type { SnippetApproval } from '#contract/ipc/views/fleet'
import { isSharedVault, snippetApprovalKey } from '#core-model/records/approvals'
import type { Snippet } from '#core-model/snippets/snippets'
import { approve, changedFields, review } from '#services/approvals/approvals'
import { findVault } from '#sessions/connect/vaults'
import { profileDeps } from '../container/session-deps.ts'
import type { ProfileContext } from '../context/context.ts'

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
    const key = snippetApprovalKey(snippet)
    const reviewed = await review(meta, snippet.id, { text: key }, [snippet])
    if (!reviewed.foreign || changedFields(reviewed).length === 0) return null
    const { updatedBy } = snippet
    const isByOther = updatedBy !== undefined && updatedBy !== (await people.me())
    return { key, vaultName: vault!.name, changedBy: isByOther ? await people.name(updatedBy) : null }
  }

  async approve(snippetId: string, key: string): Promise<void> {
    const { entities, meta } = this.#deps
    const snippet = await entities.get(snippetId)
    // It may have changed since it was shown.
    const sources = snippet?.type === 'snippet' && snippetApprovalKey(snippet) === key ? [snippet] : []
    await approve(meta, snippetId, (await review(meta, snippetId, { text: key }, sources)).now)
  }
}
