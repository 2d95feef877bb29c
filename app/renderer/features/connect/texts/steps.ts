/*
 * Chooses the message for one stage in two styles: stepOf says what is happening now, and itemOf
 * names the stage as a list entry, done or to do. Both take host, user and key from paramsOf, so a
 * stage reads the same machine and login in either style. Opening texts depend on the protocol;
 * the other stages depend on the details recorded so far.
 */
import type { ConnectProgress, ConnectProtocol, ConnectStage } from '#core-model/connect/connect-progress'
import type { ConnectTextKey } from '#core-model/connect/connect-text'
import type { ConnectMessage } from '../../../format/connect.ts'
import { hostName, waypointOfHop } from './route.ts'

/**
 * The first key is for stepOf, the second for itemOf while the stage is not done.
 */
const OPENING: Record<ConnectProtocol, [underWay: ConnectTextKey, toDo: ConnectTextKey]> = {
  ssh: ['step.openShell', 'list.todo.openShell'],
  mosh: ['step.openMosh', 'list.todo.openMosh'],
  sftp: ['step.openSftp', 'list.todo.openSftp'],
  telnet: ['step.openTelnet', 'list.todo.openOther'],
  serial: ['step.openSerial', 'list.todo.openOther'],
  local: ['step.openLocal', 'list.todo.openOther'],
}
const DIALLING = { direct: 'step.dial', proxy: 'step.dialProxy', tunnel: 'step.dialTunnel' } as const

/** A stage's current activity or question: "Logging in as ada…" */
export function stepOf(progress: ConnectProgress, stage: ConnectStage): ConnectMessage {
  const params = paramsOf(progress, stage)
  // An open question replaces the activity. A waiting stage with no recorded question falls
  // through to the normal text.
  if (stage.status === 'waiting' && stage.wait) return { key: `wait.${stage.wait}` }
  switch (stage.kind) {
    case 'reach': {
      // A lookup is worded with the address, since that is what gets resolved; the host name
      // stands in if there is none.
      const address = waypointOfHop(progress, stage.hop)?.address ?? params.host
      // Waking is tested before resolving and dialling, and names the connection's label, not the
      // hop's.
      if (stage.waking) return { key: 'step.wake', params: { host: progress.label } }
      if (stage.resolving) return { key: 'step.resolve', params: { host: address } }
      return { key: DIALLING[stage.via ?? 'direct'], params }
    }
    case 'identity':
      return { key: stage.checking ? 'step.identity' : 'step.secure' }
    case 'auth':
      return { key: loginKey(stage, params.user), params }
    case 'open':
      return { key: OPENING[progress.protocol][0], params }
  }
}

/** A stage as an item of the list: "Log in as ada", and then "Logged in as ada". */
export function itemOf(progress: ConnectProgress, stage: ConnectStage): ConnectMessage {
  const params = paramsOf(progress, stage)
  const form = stage.status === 'done' ? 'done' : 'todo'
  // With a jump host, several machines have identity and login stages, so those texts use the
  // variants for a named host.
  const isOneOfMany = progress.waypoints.some(({ kind }) => kind === 'jump')
  switch (stage.kind) {
    case 'reach':
      return { key: `list.${form}.reach`, params }
    case 'identity':
      return { key: `list.${form}.${isOneOfMany ? 'identityHost' : 'identity'}`, params }
    case 'auth':
      return { key: `list.${form}.${params.user ? (isOneOfMany ? 'authHost' : 'authUser') : 'auth'}`, params }
    case 'open':
      return { key: form === 'done' ? 'list.done.open' : OPENING[progress.protocol][1] }
  }
}

function loginKey({ keyLabel, agent, method }: ConnectStage, user: string): ConnectTextKey {
  // A key label outranks the agent and the method. Without a user name, a key still has its own
  // text, but agent and password share the plain one.
  if (keyLabel) return user ? 'step.authKey' : 'step.authKeyNoUser'
  if (!user) return 'step.auth'
  if (agent) return 'step.authAgent'
  return method === 'password' ? 'step.authPassword' : 'step.authUser'
}

/**
 * Missing values become empty strings, which the callers test as "no user".
 */
const paramsOf = (progress: ConnectProgress, { hop, keyLabel = '' }: ConnectStage) => ({
  host: hostName(progress, hop),
  user: waypointOfHop(progress, hop)?.username ?? '',
  key: keyLabel,
})
