import paths, { basename, sep } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import type { Params } from '#rpc/methods'
import type { FsTarget } from '#rpc/types'
import { isSameMachine, type MachineMarks } from '../connect/machine.ts'
import type { SftpChannels } from '../sftp/channels.ts'
import type { Place } from './unfinished.ts'

// Transfers refer to channels, which can close. These functions find the host of a channel, and an open channel to a
// host.

export type ChannelLookups = Pick<
  SftpChannels,
  'resolveSftp' | 'originOf' | 'labelOf' | 'liveSftpForHost' | 'returns' | 'isIn'
>

/** Undefined for a channel to a host that is not saved. */
export function placeOf(channels: ChannelLookups, target: FsTarget): Place | undefined {
  if (target.kind === 'local') return { kind: 'local' }
  const { hostId = null, route, asRoot } = channels.originOf(target.sftpId) ?? {}
  return hostId === null ? undefined : { kind: 'host', hostId, route, ...(asRoot && { asRoot }) }
}

/** Whether the host was edited, and its open files are those of another machine or account. */
export function leadsElsewhere(channels: ChannelLookups, place: Place): boolean {
  if (place.kind === 'local') return false
  const { hostId, asRoot, route } = place
  return !channels.liveSftpForHost(hostId, asRoot, route) && channels.liveSftpForHost(hostId, asRoot) !== undefined
}

export function targetOf(channels: ChannelLookups, place: Place): FsTarget {
  if (place.kind === 'local') return { kind: 'local' }
  const { hostId, asRoot, route } = place
  const sftpId = channels.liveSftpForHost(hostId, asRoot, route)
  if (sftpId) return { kind: 'sftp', sftpId }
  if (leadsElsewhere(channels, place)) throw errorWithText('NOT_CONNECTED_elsewhere', { hostId })
  throw errorWithText(asRoot ? 'NOT_CONNECTED_asRoot' : 'NOT_CONNECTED_closed', { hostId })
}

/** What a transfer of these sources writes in a folder here or on a host. */
export function writtenPaths(sources: readonly string[], { kind }: Place | FsTarget, dir: string): string[] {
  const { join } = kind === 'local' ? paths : paths.posix
  return sources.map((path) => join(dir, basename(path)))
}

/** Replaces closed channels by open ones to the same hosts. An end that does not change remains the same object. */
export function rebind<Request extends Params<'xfer.start'>>(channels: ChannelLookups, params: Request): Request {
  const open = <End extends { target: FsTarget }>(end: End): End => {
    if (end.target.kind === 'local') return end
    const old = end.target.sftpId
    const sftpId = channels.resolveSftp(old)
    if (sftpId) return sftpId === old ? end : { ...end, target: { kind: 'sftp', sftpId } }
    const place = placeOf(channels, end.target)
    if (place && leadsElsewhere(channels, place)) return { ...end, target: targetOf(channels, place) }
    throw errorWithText(channels.originOf(old)?.asRoot ? 'NOT_CONNECTED_asRoot' : 'NOT_CONNECTED_closed', {
      sftpId: old,
    })
  }
  return { ...params, src: open(params.src), dst: open(params.dst) }
}

/** Also detects this between two channels to the same host, one of which may have root's rights. */
export function refuseCopyIntoItself(
  channels: ChannelLookups,
  { src, dst }: Pick<Params<'xfer.start'>, 'src' | 'dst'>,
): void {
  const machineAt = ({ target }: { target: FsTarget }): MachineMarks =>
    target.kind === 'local' ? ['local'] : (channels.originOf(target.sftpId)?.machine ?? [])
  const isOneSystem = isSameMachine(machineAt(src), machineAt(dst))
  const separator = src.target.kind === 'local' ? sep : '/'
  const asFolder = (path: string) => (path.endsWith(separator) ? path : path + separator)
  const path = isOneSystem && src.paths.find((source) => asFolder(dst.dir).startsWith(asFolder(source)))
  if (path) throw errorWithText('VALIDATION_intoItself', { path })
}
