import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { useHosts } from '../../state/entities.ts'
import { skipConnectScreen, useConnectProgress } from '../../workspace/connect-progress.ts'
import { ConnectView } from './view/ConnectView.tsx'
import type { ConnectOwnerProps, ConnectViewProps } from './view/props.ts'

type ConnectScreenProps = ConnectOwnerProps & {
  /** The destination, if it is a saved host. */
  hostId: string | null
}

/** The connect view for one progress id. It fills the nearest positioned ancestor. */
export function ConnectScreen(props: ConnectScreenProps) {
  const view = useConnectProgress(({ views }) => views[props.id])
  return view && <ViewOfHost {...props} {...view} onSkip={() => skipConnectScreen(props.id)} />
}

function ViewOfHost({ hostId, ...props }: ConnectScreenProps & ConnectViewProps) {
  const { data: hosts } = useHosts()
  const host = hostId ? hosts?.find(({ id }) => id === hostId) : undefined
  return <ConnectView {...props} progress={host ? named(props.progress, host.label) : props.progress} host={host} />
}

/** An attempt gets the name of its host together with the route, so without a route it has none. */
function named(progress: ConnectProgress, label: string): ConnectProgress {
  if (progress.label) return progress
  const waypoints = progress.waypoints.map((waypoint) =>
    waypoint.kind === 'destination' ? { ...waypoint, label } : waypoint,
  )
  return { ...progress, label, waypoints }
}
