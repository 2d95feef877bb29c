/*
 * Gathers the work that closing would cut short, as lists of names grouped by kind. With
 * `closing`, only its sessions count, and the transfers with an end on one of its file channels.
 * Without it, all sessions and transfers are looked at, and work of the whole profile, such as
 * fleet runs and forwards, is added. Kinds without names are dropped, so an empty array means that
 * nothing was found.
 */
import { basename } from 'node:path'
import type { UnfinishedKind } from '#core-model/notifications/notify-text'
import { recordName } from '#core-model/records/record-name'
import { baseNameOf } from '#sessions/remote-files'
import { runsCommand } from '#sessions/session/running-command'
import { isMoving } from '#sessions/transfers/service'
import type { AppContainer } from './container.ts'
import type { Closing } from './sessions.ts'

export interface Unfinished {
  kind: UnfinishedKind
  /** One for each, so some may be equal. */
  names: string[]
}

/**
 * What would not come to its end: with these terminals and file channels, or else with the profile. Every way to close
 * something asks this, so whatever can run for a person belongs here.
 */
export async function unfinishedWork(container: AppContainer, closing?: Closing): Promise<Unfinished[]> {
  const { live } = container.sessionLayer
  // Nothing runs without the core.
  if (!live) return []
  const { files, recordings, shares, snippets } = container
  const sessions = live
    .list()
    .filter(({ sessionId }) => !closing || closing.sessionIds.includes(sessionId))
    .map(({ sessionId }) => live.session(sessionId))
  const labelsOf = (isMeant: (sessionId: string) => boolean) =>
    sessions.filter(({ id }) => isMeant(id)).map(({ label }) => label)

  // The results keep the order of `sessions`, and `running[at]` below relies on that: do not sort
  // or filter either in between.
  const running = await Promise.all(sessions.map((session) => runsCommand(session, live.connections)))
  const watched = shares.list().flatMap((share) => {
    return share.role === 'host' && share.participants.length > 0 ? share.sessionId : []
  })
  // The others that are paused can go on after the next start.
  const unkept = live.transfers.listUnkept().map(({ xferId }) => xferId)
  const copies = live.transfers.list().filter((copy) => {
    // One end is enough. With `sftpIds` of `['a']`, an upload to channel `a` is found by its
    // `dst`, though its `src` is not SFTP.
    const isMeant = ({ target }: Pick<typeof copy.src, 'target'>) =>
      target.kind === 'sftp' && closing?.sftpIds.includes(target.sftpId)
    return (isMoving(copy) || unkept.includes(copy.xferId)) && (!closing || isMeant(copy.src) || isMeant(copy.dst))
  })
  // A transfer gives one name, that of its first source path, however many paths it has.
  const found: Unfinished[] = [
    { kind: 'terminals', names: sessions.filter((_, at) => running[at]).map(({ label }) => label) },
    { kind: 'macros', names: labelsOf((id) => snippets.macros.running.has(id)) },
    { kind: 'snippets', names: labelsOf((id) => snippets.waitingIn.has(id)) },
    { kind: 'transfers', names: copies.map(({ src }) => baseNameOf(src.paths[0]!)) },
    { kind: 'shares', names: labelsOf((id) => watched.includes(id)) },
    { kind: 'recordings', names: labelsOf((id) => Boolean(recordings.live?.recordingOf(id))) },
  ]
  // None of these is matched to a session or file channel, so closing a few terminals does not ask
  // about them.
  if (!closing) {
    const runs = snippets.fleetRuns.unended()
    const fileRuns = [...files.push.unended(), ...files.pull.unended()]
    const archives = files.pull.list().filter(({ zip }) => zip === 'writing')
    const forwards = live.forwards.status().filter(({ activeConnections }) => activeConnections > 0)
    // A rule that yields no record name is listed by its id, so that its forward still counts.
    const ruleName = async (ruleId: string) => recordName(await container.app.entities.get(ruleId)) ?? ruleId
    found.push(
      { kind: 'hosts', names: runs.flatMap(({ begun }) => begun) },
      { kind: 'waiting', names: runs.flatMap(({ waiting }) => waiting) },
      { kind: 'archives', names: archives.map(({ zipPath }) => basename(zipPath)) },
      { kind: 'copies', names: fileRuns.flatMap(({ waiting }) => waiting) },
      { kind: 'forwards', names: await Promise.all(forwards.map(({ ruleId }) => ruleName(ruleId))) },
    )
  }
  return found.filter(({ names }) => names.length > 0)
}
