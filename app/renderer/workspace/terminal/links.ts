import type { Terminal } from '@xterm/xterm'
import { type InnerLink, innerParts } from './inner.ts'

/** How long the addresses of all links together may be, in characters. */
const MOST_CHARS = 2 ** 24
/** What the widget needs for a link besides its address, in characters. */
const LINK_CHARS = 128

/**
 * The widget sets a marker for each link that a program prints. Every line that scrolls visits all of them, so a file of
 * one megabyte can freeze the window for minutes. Without markers, the oldest links are forgotten when there are too many.
 */
export function keepLinksWithoutMarkers(terminal: Terminal): void {
  const { links } = innerParts(terminal)
  const kept = new Map<number, InnerLink>()
  let oldest = 1
  let newest = 0
  let chars = 0
  links.registerLink = (link) => {
    const last = kept.get(newest)
    // A program may begin the same link again, to change its colour.
    if (link.id !== undefined && link.id === last?.id && link.uri === last.uri) return newest
    kept.set(++newest, link)
    chars += LINK_CHARS + link.uri.length
    for (; chars > MOST_CHARS; oldest++) {
      chars -= LINK_CHARS + kept.get(oldest)!.uri.length
      kept.delete(oldest)
    }
    return newest
  }
  links.addLineToLink = () => {}
  links.getLinkData = (id) => kept.get(id)
}
