/*
 * Looks up the machines on a connection's route and puts them into words. The hop number is the
 * link: stages, failures and waits carry one, and waypointOfHop finds the waypoint with the same
 * number. The other functions build names, targets, the screen reader text and the open question
 * on top of that.
 */
import type { ConnectProgress, ConnectWaypoint } from '#core-model/connect/connect-progress'
import { bracketAddress } from '#core-model/hosts/host-address'
import { labelled } from '../../../format/labelled.ts'
import { type ConnectMessage, formatConnectText } from '../../../format/connect.ts'

export const SSH_PORT = 22

export const waypointOfHop = ({ waypoints }: ConnectProgress, hop: number): ConnectWaypoint | undefined =>
  waypoints.find((waypoint) => waypoint.hop === hop)

/**
 * An unknown hop or an empty label falls back to the connection's own label.
 */
export const hostName = (progress: ConnectProgress, hop: number): string =>
  waypointOfHop(progress, hop)?.label || progress.label

/** "ada@10.0.0.5:2222" */
export function waypointTarget({ username, address, port = SSH_PORT }: ConnectWaypoint): string {
  if (!address) return ''
  // The default port is left out, and the address then needs no brackets. They matter once ":port"
  // follows, because an IPv6 address has colons of its own.
  return (username ? `${username}@` : '') + (port === SSH_PORT ? address : `${bracketAddress(address)}:${port}`)
}

/** A description of the picture for screen readers. */
export function passageText({ label: host, waypoints }: ConnectProgress): string {
  const parts = waypoints.map(
    (waypoint) => `${spokenName(waypoint)}, ${formatConnectText({ key: `passage.status.${waypoint.status}` })}`,
  )
  return `${labelled(formatConnectText({ key: 'passage.label', params: { host } }), parts.join('; '))}.`
}

/** The index of the waypoint whose question is open. */
export function connectAsker(progress: ConnectProgress): { stop: number; text: ConnectMessage } | undefined {
  const { wait, waypoints } = progress
  // The result is a position in waypoints, not a hop number. No open question, or a hop that is
  // not on the route, gives -1 and so undefined.
  const stop = wait ? waypoints.findIndex(({ hop }) => hop === wait.hop) : -1
  if (!wait || stop < 0) return undefined
  // The application asks for the user name itself, before it contacts the machine.
  const key = wait.kind === 'username' ? 'asks.app' : 'asks.host'
  return { stop, text: { key, params: { host: hostName(progress, wait.hop) } } }
}

function spokenName({ kind, label }: ConnectWaypoint): string {
  if (kind === 'device') return formatConnectText({ key: 'passage.device' })
  return kind === 'proxy' ? formatConnectText({ key: 'passage.proxy', params: { label } }) : label
}
