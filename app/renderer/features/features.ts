import { createLogger } from '#core-model/logger'
// The first screen of a window is bundled with the frame: loaded separately, it would show 100 ms later.
import './hosts/index.ts'

type Loaders = Record<string, () => Promise<unknown>>

const logger = createLogger('routes')

/** By folder name. Loading a feature's `index.ts` registers it with the frame, so a new feature needs no line here. */
const featureLoaders: Loaders = Object.fromEntries(
  Object.entries(import.meta.glob(['./*/index.ts', '!./hosts/index.ts'])).map(([path, load]) => [
    path.split('/')[1],
    load,
  ]),
)

let loading: Promise<string[]> | undefined

/** Runs once for each page. Returns the ids of the features that failed to load; the window works without them. */
export const loadFeatures = (): Promise<string[]> => (loading ??= loadSideBySide(featureLoaders))

async function loadSideBySide(loaders: Loaders): Promise<string[]> {
  const failures = Object.entries(loaders).map(([feature, load]) =>
    load().then(
      () => [],
      (error: unknown) => {
        logger.error('feature failed to load', { feature, error: String(error) })
        return [feature]
      },
    ),
  )
  return (await Promise.all(failures)).flat()
}
