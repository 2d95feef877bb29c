import { createLogger } from '#core-model/logger'
// The screen that a window opens on comes with the frame: loaded after it, it would be drawn a tenth of a second later.
import './sessions/index.ts'

type Loaders = Record<string, () => Promise<unknown>>

const log = createLogger('routes')

/** Loading a feature's module is what registers it with the frame. */
const featureLoaders: Loaders = {
  terminal: () => import('./terminal/index.ts'),
  links: () => import('./links/index.ts'),
  prompts: () => import('./prompts/index.ts'),
  palette: () => import('./palette/index.ts'),
  lock: () => import('./lock/index.ts'),
  profile: () => import('./profile/index.ts'),
}

let loading: Promise<string[]> | undefined

/** Once for the page. Gives the ids of the features that failed; the window runs without them. */
export const loadFeatures = (): Promise<string[]> => (loading ??= loadSideBySide(featureLoaders))

async function loadSideBySide(loaders: Loaders): Promise<string[]> {
  const failures = Object.entries(loaders).map(([feature, load]) =>
    load().then(
      () => [],
      (error: unknown) => {
        log.error('feature failed to load', { feature, error: String(error) })
        return [feature]
      },
    ),
  )
  return (await Promise.all(failures)).flat()
}
