import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { useConnectProgress } from '../../../workspace/connect-progress.ts'
import { waypointTarget } from '../texts.ts'

/**
 * Says so when a session returns to another machine or account. Its host may have been edited long ago, or elsewhere, and
 * the terminal still shows the previous one.
 */
export function followTargets(): () => void {
  /** By progress id: the route of the latest connection. */
  const routes = new Map<string, string>()
  return useConnectProgress.subscribe(({ byId }) => {
    for (const id of routes.keys()) if (!byId[id]) routes.delete(id)
    for (const { id, label: host, phase, reconnect, waypoints } of Object.values(byId)) {
      if (phase !== 'ready') continue
      const targets = waypoints.map(waypointTarget)
      const before = routes.get(id)
      routes.set(id, targets.join())
      if (!reconnect || before === undefined || before === targets.join()) continue
      toast({
        title: i18n.t('terminal:newTarget.title', { host }),
        description: i18n.t('terminal:newTarget.body', { target: targets.at(-1) }),
        variant: 'warning',
      })
    }
  })
}
