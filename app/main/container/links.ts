import { LinkHandler } from '#sessions/links'
import type { ProfileContext } from '../context/context.ts'

export function createLinks(context: ProfileContext): LinkHandler {
  const links = new LinkHandler({
    registrar: context.options.protocols,
    enabled: () => context.hasApp && context.app.settings.get()['links.handleSsh'],
    ready: () => !context.isLocked(),
    notify: () => context.options.events.emit('link.pending', {}),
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
