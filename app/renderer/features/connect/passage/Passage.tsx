/*
 * Renders the way from this device to the host as a chain of stops joined by legs, and hands the
 * moving parts to a `Sea`. Each render derives a scene from the progress, and a layout effect
 * passes it on once the elements exist. From then on the waves and the boat move through
 * attributes set outside React, so a frame of the animation needs no render. The `data-`
 * attributes and custom properties on the elements carry the state that styling can use.
 */
import { Fragment, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { TabColorName } from '#core-model/appearance/appearance'
import type { ConnectProgress, ConnectWaypoint } from '#core-model/connect/connect-progress'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { BrandMark } from '../../../kit/display/BrandMark.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { tabColorCss } from '../../../kit/display/TabColor.tsx'
import { wantsReducedMotion } from '../../../theme/media.ts'
import type { ConnectPaceMotion } from '../../../workspace/connect-progress.ts'
import { isHalted } from '../pace/course.ts'
import { passageText, waypointTarget } from '../texts.ts'
import { type Scene, Sea } from './sea.ts'
import './passage.css'

/**
 * Upper limit for `--ring-time`: an `arriveMs` of 1300 gives 900ms, while 750 stays 750ms.
 */
const RING_MAX_MS = 900

export interface PassageProps {
  progress: ConnectProgress
  layout: 'row' | 'column'
  compact: boolean
  color?: TabColorName | null
  /** The saved host of the destination, for the icon of its system. */
  host?: Parameters<typeof resolveOs>[0]
  /**
   * When absent, the boat eases towards the reported course instead of following a timed passage.
   */
  motion?: ConnectPaceMotion
}

/** Draws this device, a buoy for each machine on the way, the host's berth, and the boat that sails between them. */
export function Passage(props: PassageProps) {
  const { progress, layout, compact, color, motion } = props
  const { waypoints, phase } = progress
  // A stop index, not a leg index: leg 0 ends at stop 1. With `boatStop` 2, legs 0 and 1 keep
  // their course and later legs get 0.
  const boatStop = boatStopOf(progress)
  const root = useSea({
    // A proxy and the machine behind it are reached in one step, but the boat's wake must not run ahead of it.
    courses: waypoints.slice(1).map(({ course }, leg) => (leg < boatStop ? course : 0)),
    motion,
    vertical: layout === 'column',
    compact,
    hasArrived: phase === 'ready',
    isHalted: isHalted(progress),
    isStill: motion?.kind === 'stepped' || wantsReducedMotion(),
  })
  // One waypoint has no leg, hence the minimum of 1 for `--legs`. Without a colour or a motion the
  // property is undefined, and React leaves it out.
  const style: Record<`--${string}`, string | number | undefined> = {
    '--legs': Math.max(1, waypoints.length - 1),
    '--course': color ? tabColorCss(color) : undefined,
    '--ring-time': motion && `${Math.min(RING_MAX_MS, motion.arriveMs)}ms`,
  }

  return (
    <div
      ref={root}
      role="img"
      aria-label={passageText(progress)}
      data-layout={layout}
      data-compact={compact || undefined}
      data-arrived={phase === 'ready' || undefined}
      style={style}
      className="passage"
    >
      {waypoints.map((waypoint, stop) => (
        <Fragment key={stop}>
          {stop > 0 && (
            <Leg
              to={waypoint}
              hasBoat={stop === boatStop}
              isSailing={motion ? motion.ms > 0 : waypoint.status === 'active' && !isHalted(progress)}
            />
          )}
          <Stop waypoint={waypoint} {...props} />
        </Fragment>
      ))}
    </div>
  )
}

function Stop({ waypoint, layout, compact, host }: PassageProps & { waypoint: ConnectWaypoint }) {
  const { t } = useTranslation('connect')
  const { kind, status, label } = waypoint
  const isDestination = kind === 'destination'
  const name = kind === 'device' ? t('passage.device') : label
  // A row has space for the address of the destination only, a column for that of every stop, and
  // a compact passage shows none.
  const target = !compact && (isDestination || layout === 'column') ? waypointTarget(waypoint) : ''
  // A machine whose label is already its address would otherwise show the same text twice.
  const showsTarget = target !== '' && target !== name
  const system = isDestination && !compact && host ? resolveOs(host)?.label : undefined
  return (
    <div
      data-kind={kind}
      data-status={status}
      title={showsTarget ? `${name} · ${target}` : name}
      className="passage-stop"
    >
      <div className="passage-mark">
        {kind === 'device' && <BrandMark small={compact} className="size-full" />}
        {isDestination && <HostGlyph host={host ?? {}} size={compact ? 'sm' : 'lg'} />}
      </div>
      <div className="passage-texts *:truncate">
        <p className={isDestination ? 'font-semibold' : 'text-sm/5 text-muted'}>{name}</p>
        {showsTarget && <p className="font-mono text-xs text-subtle">{target}</p>}
        {system && <p className="text-xs text-subtle">{system}</p>}
      </div>
    </div>
  )
}

/** The stop that the boat heads for: where the connection failed, else the first that is not reached. */
function boatStopOf({ waypoints, failure }: ConnectProgress): number {
  // Several waypoints can be marked as failed. If the failure names a hop, only the waypoint of
  // that hop or a proxy counts; without a hop, the first failed one does.
  const isToBlame = ({ status, kind, hop }: ConnectWaypoint) =>
    status === 'failed' && (failure?.hop === undefined || kind === 'proxy' || hop === failure.hop)
  // In order of priority. For reached, reached, active this gives -1 and 2, so the boat heads for
  // stop 2.
  const stops = [waypoints.findIndex(isToBlame), waypoints.findIndex(({ status }) => status !== 'reached')]
  // Index 0 is the start and has no leg before it, so it is passed over just like -1. If all stops
  // are reached, the boat stays on the last leg.
  return stops.find((stop) => stop > 0) ?? waypoints.length - 1
}

/**
 * Ties one `Sea` to the life of the component and returns the ref that must be put on the element
 * containing the legs.
 */
function useSea(scene: Scene) {
  const root = useRef<HTMLDivElement>(null)
  const sea = useRef<Sea>(null)
  // Has no dependency list on purpose: the scene is a new object on each render, and a render can
  // add legs or move the boat to another one. A layout effect runs before the browser paints, so
  // new shapes don't appear without their position.
  useLayoutEffect(() => {
    sea.current ??= new Sea(root.current!, scene)
    sea.current.show(scene)
  })
  // Kept apart from the effect above, whose cleanup would run on each render and restart the
  // waves. Clearing the ref lets the effect above create a new `Sea` if React runs the effects
  // again, as Strict Mode does.
  useLayoutEffect(
    () => () => {
      sea.current?.dispose()
      sea.current = null
    },
    [],
  )
  return root
}

interface LegProps {
  /** The waypoint at the end of the leg. */
  to: ConnectWaypoint
  hasBoat: boolean
  isSailing: boolean
}

/** The shapes of one leg. `Sea` positions them. */
function Leg({ to: { kind, status }, hasBoat, isSailing }: LegProps) {
  return (
    <div data-leg data-status={status} className="passage-leg">
      <svg fill="none" strokeLinecap="round" strokeLinejoin="round">
        <path data-part="line" strokeWidth="2" strokeDasharray="3 7" className="stroke-border/60" />
        <path data-part="wake" />
        {(kind === 'jump' || kind === 'proxy') && <Buoy isProxy={kind === 'proxy'} />}
        {hasBoat && <Boat isSailing={isSailing} />}
      </svg>
    </div>
  )
}

/**
 * The hull is centred on x = 0, because `Sea` moves, tilts and scales the whole group around that
 * point. The spray lies behind the stern, at negative x.
 */
function Boat({ isSailing }: { isSailing: boolean }) {
  return (
    <g data-part="boat">
      {isSailing && <path d="M-13 6Q-16 3 -19 6M-13 9Q-17 7 -21 10" className="passage-spray" />}
      <path d="M0 -16V2" strokeWidth="1.4" className="stroke-text" />
      <path d="M1.5 -15L11 0H1.5Z" className="fill-(--course)" />
      <path d="M-1.5 -11L-9 0H-1.5Z" className="fill-success" />
      <path d="M-12 2H12L8 8H-8Z" className="fill-text stroke-text" />
    </g>
  )
}

/**
 * Both variants share the body and differ in the lamp: a diamond for a proxy, a circle for a jump
 * host.
 */
function Buoy({ isProxy }: { isProxy: boolean }) {
  return (
    <g data-part="buoy" stroke="currentColor" strokeWidth="1.2">
      <circle cy="-15" r="6" className="passage-glow" />
      <path d="M-7 0Q0 5 7 0Z" fill="currentColor" />
      <path d="M-5 0L-2.6 -11H2.6L5 0Z" className="passage-body" />
      <path d="M-3.9 -5H3.9L3.3 -7.8H-3.3Z" className="passage-band" />
      <path d="M0 -11V-13" />
      {isProxy ? (
        <path d="M0 -18L2.8 -15L0 -12L-2.8 -15Z" className="passage-lamp" />
      ) : (
        <circle cy="-15" r="2.2" className="passage-lamp" />
      )}
    </g>
  )
}
