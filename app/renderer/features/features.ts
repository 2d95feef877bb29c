import { createLogger } from '#core-model/logger'
// The screen that a window opens on comes with the frame: loaded after it, it would be drawn a tenth of a second later.
import './hosts/index.ts'

type Loaders = Record<string, () => Promise<unknown>>

const logger = createLogger('routes')

/** By folder name. Loading a feature's `index.ts` is what registers it with the frame, so a new one needs no line here. */
const featureLoaders: Loaders = Object.fromEntries(
  Object.entries(import.meta.glob(['./*/index.ts', '!./hosts/index.ts'])).map(([path, load]) => [
    path.split('/')[1],
    load,
  ]),
)

let loading: Promise<string[]> | undefined

/** Once for the page. Gives the ids of the features that failed; the window runs without them. */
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
