import { useHosts } from '../../state/entities.ts'
import { skipConnectScreen, useConnectProgress } from '../../workspace/connect-progress.ts'
import { ConnectView } from './view/ConnectView.tsx'
import type { ConnectOwnerProps, ConnectViewProps } from './view/props.ts'

type ConnectScreenProps = ConnectOwnerProps & {
  /** Of the destination, when it is a saved host. */
  hostId: string | null
}

/** The connect view of one progress id, for as long as that is up. It fills the nearest positioned ancestor. */
export function ConnectScreen(props: ConnectScreenProps) {
  const view = useConnectProgress(({ views }) => views[props.id])
  return view && <ViewOfHost {...props} {...view} onSkip={() => skipConnectScreen(props.id)} />
}

function ViewOfHost({ hostId, ...props }: ConnectScreenProps & ConnectViewProps) {
  const { data: hosts } = useHosts()
  return <ConnectView {...props} host={hostId ? hosts?.find(({ id }) => id === hostId) : undefined} />
}
