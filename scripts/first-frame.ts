import type { Plugin } from 'vite'

/** Each takes more time than a window's first frame can spare, and is loaded right after it. */
const CAN_WAIT = /node_modules\/(zod|@xterm\/xterm)\//

/**
 * Keeps the first frame right and quick. Fails the build if it would load such a library, and says through which imports.
 */
export function firstFrame(): Plugin {
  return {
    name: 'first-frame',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      // Else the browser first draws the empty page, in the system's colours and not those of the chosen theme.
      handler: (html) => html.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
    },
    buildEnd() {
      const entries = [...this.getModuleIds()].filter((id) => this.getModuleInfo(id)?.isEntry)
      /** The imports that lead to each module. */
      const ways = new Map(entries.map((id) => [id, [id]]))
      for (const [id, way] of ways) {
        if (CAN_WAIT.test(id)) this.error(`This would delay the first frame of a window: ${way.join(' → ')}`)
        for (const next of this.getModuleInfo(id)?.importedIds ?? [])
          if (!ways.has(next)) ways.set(next, [...way, next])
      }
    },
  }
}
