/*
 * Lays out the bare SVG shapes between two stops: a dashed line, a wake, and, where they apply, a
 * buoy and the boat. Nothing has its place yet; `Sea` looks the shapes up by `data-part` and sets
 * their `d` or `transform`. A renamed part is skipped silently there.
 */
import type { ConnectWaypoint } from '#core-model/connect/connect-progress'

interface LegProps {
  /** The waypoint at the end of the leg. */
  to: ConnectWaypoint
  hasBoat: boolean
  isSailing: boolean
}

/** The shapes of one leg. `Sea` positions them. */
export function Leg({ to: { kind, status }, hasBoat, isSailing }: LegProps) {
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
 * Drawn around x = 0 with the hull from -12 to 12 and the keel at y = 8. `CONNECT_BOAT` repeats
 * these as `width: 24` and `draught: 8`, so change both together.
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
 * Stands on y = 0, which `Sea` puts on the wave without any lift.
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
