import { pathOf, type Route } from '#contract/api/route'
import { type RouteId, routes } from '#contract/api/routes'

export const apiRoutes = Object.entries<Route>(routes).map(([id, route]) => ({ id: id as RouteId, route }))

/** As a server finds it that knows nothing but the table. A fixed segment goes before a parameter. */
const byParameters = apiRoutes.toSorted((a, b) => a.route.path.split(':').length - b.route.path.split(':').length)

export function findRoute(method: string, path: string) {
  return byParameters.find(({ route }) => {
    const pattern = pathOf(route).replace(/:\w+/g, '[^/]+')
    return route.method === method && new RegExp(`^${pattern}$`).test(path)
  })
}
