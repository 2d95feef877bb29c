import { pathOf } from '#contract/api/route'
import { httpRoutes } from '#contract/api/routes'

/** As a server finds it that knows nothing but the table. A fixed segment goes before a parameter. */
const byParameters = httpRoutes.toSorted(([, a], [, b]) => a.path.split(':').length - b.path.split(':').length)

export function findRoute(method: string, path: string) {
  return byParameters.find(([, route]) => {
    const pattern = pathOf(route).replace(/:\w+/g, '[^/]+')
    return route.method === method && new RegExp(`^${pattern}$`).test(path)
  })
}
