import { LinkHandler } from '#sessions/links'
import type { ProfileContext } from '../context/context.ts'

export function createLinks(context: ProfileContext): LinkHandler {
  const links = new LinkHandler({
    registrar: context.options.protocols,
    enabled: () => context.hasApp && context.app.settings.get()['links.handleSsh'],
    ready: () => !context.isLocked(),
    // Only the window in front, or the host might open in one behind it.
    notify: () => {
      const pageId = context.options.activateWindow()
      if (pageId !== undefined) context.options.events.emitTo(pageId, 'link.pending', {})
    },
  })
  context.on('settingsChanged', (settings, previous) => {
    // Checking starts a program, and some setting changes with every tab.
    if (settings['links.handleSsh'] !== previous['links.handleSsh']) void links.sync()
  })
  context.on('unlocked', () => {
    void links.sync()
    links.release()
  })
  return links
}
