import { sep } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { VelmarchError } from '#core-model/errors'
import type { Params } from '#rpc/methods'
import type { FsTarget } from '#rpc/types'
import type { SftpChannels } from '../sftp/channels.ts'
import { isSamePlace, type Place } from './unfinished.ts'

// Transfers refer to channels, which can close. These functions find the host of a channel, and an open channel to a
// host.

export type ChannelLookups = Pick<SftpChannels, 'resolveSftp' | 'hostOfSftp' | 'liveSftpForHost'>

/** Undefined for a channel with root's rights, or to a host that is not saved. */
export function placeOf(channels: ChannelLookups, target: FsTarget): Place | undefined {
  if (target.kind === 'local') return { kind: 'local' }
  const hostId = channels.hostOfSftp(target.sftpId)
  return hostId === undefined ? undefined : { kind: 'host', hostId }
}

export function targetOf(channels: ChannelLookups, place: Place): FsTarget {
  if (place.kind === 'local') return { kind: 'local' }
  const { hostId } = place
  const sftpId = channels.liveSftpForHost(hostId)
  if (sftpId) return { kind: 'sftp', sftpId }
  const message = 'The host this transfer used is not connected. Open its files (SFTP) and try again.'
  throw new VelmarchError('NOT_CONNECTED', message, { hostId })
}

/** Replaces closed channels by open ones to the same hosts. An end that does not change remains the same object. */
export function rebind(channels: ChannelLookups, params: Params<'xfer.start'>): Params<'xfer.start'> {
  const open = <End extends { target: FsTarget }>(end: End): End => {
    if (end.target.kind === 'local') return end
    const old = end.target.sftpId
    const sftpId = channels.resolveSftp(old)
    if (sftpId) return sftpId === old ? end : { ...end, target: { kind: 'sftp', sftpId } }
    const message = 'The connection this transfer used is closed. Connect to the host again and retry.'
    throw new VelmarchError('NOT_CONNECTED', message, { sftpId: old })
  }
  return { ...params, src: open(params.src), dst: open(params.dst) }
}

/** Also detects this between two channels to the same host. */
export function refuseCopyIntoItself(
  channels: ChannelLookups,
  { src, dst }: Pick<Params<'xfer.start'>, 'src' | 'dst'>,
): void {
  const from = placeOf(channels, src.target)
  const isOneSystem = from
    ? isSamePlace(from, placeOf(channels, dst.target))
    : isDeepStrictEqual(src.target, dst.target)
  const separator = src.target.kind === 'local' ? sep : '/'
  const asFolder = (path: string) => (path.endsWith(separator) ? path : path + separator)
  const path = isOneSystem && src.paths.find((source) => asFolder(dst.dir).startsWith(asFolder(source)))
  if (path) throw new VelmarchError('VALIDATION', 'A folder cannot be copied into itself', { path })
}
