/*
 * Connects a highlighter to each terminal pane and keeps the live ones in a map, so that their
 * statistics can be read by pane id. attach adds the entry and dispose removes it; in between,
 * options and prompt marks are passed on to the attachment.
 */
import { NO_HIGHLIGHT } from '../../workspace/highlight/config.ts'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import { type HighlighterAttachment, attachHighlighter } from './attachment.ts'

/** By pane id. */
const attachments = new Map<string, HighlighterAttachment>()

export const highlightStats = (paneId: string) => attachments.get(paneId)?.stats() ?? null

export const highlighterAddon: TerminalAddon = {
  order: 80,
  attach({ paneId, ctl }) {
    const attachment = attachHighlighter(ctl)
    attachments.set(paneId, attachment)
    let configured = ''
    return {
      onOptions({ highlight = NO_HIGHLIGHT, theme, minimumContrastRatio = 1 }) {
        // Reconfiguring redraws everything, which a new font size does not need.
        const wanted = JSON.stringify([highlight, theme, minimumContrastRatio])
        // Compared as text, because equal options may arrive in new objects.
        if (wanted !== configured) attachment.configure(highlight, theme, minimumContrastRatio)
        configured = wanted
      },
      onPromptMark: (kind) => attachment.onPromptMark(kind),
      dispose() {
        attachments.delete(paneId)
        attachment.dispose()
      },
    }
  },
}
