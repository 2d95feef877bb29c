import { pathOf } from '#contract/api/route'
import { httpRoutes } from '#contract/api/routes'

/** Finds a route like a server that knows only this table. Fixed segments take precedence over parameters. */
const byParameters = httpRoutes.toSorted(([, a], [, b]) => a.path.split(':').length - b.path.split(':').length)

export function findRoute(method: string, path: string) {
  return byParameters.find(([, route]) => {
    const pattern = pathOf(route).replace(/:\w+/g, '[^/]+')
    return route.method === method && new RegExp(`^${pattern}$`).test(path)
  })
}
