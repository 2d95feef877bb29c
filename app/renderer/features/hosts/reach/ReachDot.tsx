import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import type { ReachView } from './reach-watcher.ts'
import { useReachability } from './reachability.ts'

const TONES = { up: 'on', down: 'error', checking: 'busy', unknown: 'off', failed: 'off' } as const

/** The host is checked while this component is mounted. */
export function ReachDot({ hostId }: { hostId: string }) {
  const { t } = useTranslation('hosts')
  const view = useReachability(hostId)
  if (!view) return null
  // "Down" is a ring, so that it differs from "up" in more than its colour.
  const className =
    view.state === 'down' ? 'shrink-0 rounded-full outline-1 outline-offset-1 outline-danger' : 'shrink-0'
  return <StateDot compact tone={TONES[view.state]} label={reachLabel(t, view)} className={className} />
}

function reachLabel(t: TFunction<'hosts'>, view: ReachView): string {
  if (view.state === 'up') return t('reach.up', { ms: view.ms })
  if (view.state === 'down') return t(`reach.down.${view.outcome}`)
  return view.state === 'unknown' ? t(`reach.unknown.${view.why}`) : t(`reach.${view.state}`)
}
