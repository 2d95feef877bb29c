/*
 * Provides the data behind the logs screen and the log viewer, and exports single logs. One cached
 * list feeds both the sorted, searchable rows and the text query, which takes the log's size from
 * it to notice growth. The events of a log come over the bridge, go to a worker that exists for
 * this one job, and return as a string. An export takes another way: only the id, format and path
 * cross the bridge, and a byte count comes back.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useCallback, useMemo } from 'react'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { memberName } from '#core-model/account/member-name'
import { internalError } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { exportFileStem, formatLogSize } from '../../format/logs.ts'
import { i18n } from '../../i18n/i18n.ts'
import { pickSavePath } from '../../kit/file-dialogs.ts'
import { toast } from '../../kit/layers/toast.ts'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { useIsOwn } from '../../state/entities.ts'
import { useNamedHosts } from '../../state/host-names.ts'
import { useTeams } from '../../state/queries.ts'
import { notifyError } from '../../workspace/notices.ts'
import type { LogTextRequest } from './log-text-worker.ts'
import { LOGS_QUERY } from './query.ts'

export type LogView = InvokeAnswer<'logs.list'>[number]
export type LogSort = 'date' | 'bookmarked'
export type LogFormat = 'txt' | 'cast'

/**
 * `select` changes what the callers get, not what the cache holds.
 */
export const useLogs = () => useQuery({ ...LOGS_QUERY, select: useNamedHosts() })

/**
 * Tells whose log it is, unless it is the person's own. The log names its author itself, so it also tells if somebody else
 * has sent it: they may have made it up, or the server had lost it.
 */
export function useAuthorOf(): (log: LogView) => string | undefined {
  const isOwn = useIsOwn()
  const { data: teams } = useTeams()
  return useCallback(
    ({ vaultId, authorUserId, updatedBy: senderId }) => {
      // A log without an author counts as the work of its sender.
      const authorId = authorUserId ?? senderId
      // Silent only if both are the person themselves. With the person as author and Ben as
      // sender, the result still names both.
      if (authorId === undefined || [authorId, senderId].every((updatedBy) => isOwn({ vaultId, updatedBy })))
        return undefined
      // Empty until the teams have loaded. Their arrival changes the callback, and with it the
      // rows that `useLogList` has built.
      const members = teams?.flatMap((team) => team.members) ?? []
      const nameOf = (userId: string) => memberName(members, userId) ?? i18n.t('logs:formerMember')
      const name = nameOf(authorId)
      if (senderId === undefined || senderId === authorId) return i18n.t('logs:author', { name })
      return i18n.t('logs:authorAndSender', { name, sender: nameOf(senderId) })
    },
    [isOwn, teams],
  )
}

/** The logs of one vault, or of all, in the chosen order. */
export function useLogList(logs: readonly LogView[] | undefined, vaultId: string | undefined, sort: LogSort) {
  const authorOf = useAuthorOf()
  // `filter` makes a new array, so sorting leaves the cached one alone. A difference of 0 passes
  // on to the next criterion, and the id settles equal times so that the order is stable. The
  // search text is in lower case, and missing fields become empty lines in it.
  return useRecordList(
    useMemo(
      () =>
        (logs ?? [])
          .filter((log) => vaultId === undefined || log.vaultId === vaultId)
          .sort(
            (a, b) =>
              (sort === 'bookmarked' ? Number(b.bookmarked) - Number(a.bookmarked) : 0) ||
              b.startedAt - a.startedAt ||
              (a.id < b.id ? -1 : 1),
          )
          .map((row) => ({
            row,
            text: [logName(row), row.protocol, row.comment, row.deviceName, authorOf(row)].join('\n').toLowerCase(),
          })),
      [logs, vaultId, sort, authorOf],
    ),
  )
}

/**
 * With `||`, an empty label gets the substitute too.
 */
export const logName = ({ hostLabel }: Pick<LogView, 'hostLabel'>): string =>
  hostLabel || i18n.t('logs:empty.localSession')

/** The text of a log. Fetched again after a reconnected session has added to it. */
export function useLogText(logId: string) {
  const logs = useLogs()
  const byteLength = logs.data?.find(({ id }) => id === logId)?.byteLength
  // The size is part of the key, so a log that has grown from 100 to 150 bytes is a new query; its
  // old text stays as a placeholder meanwhile. Waiting for the list avoids a first reading without
  // a size. If the list fails, it is no longer pending and the text is read anyway.
  return useQuery({
    enabled: !logs.isPending,
    queryKey: ['logs.read', logId, byteLength],
    async queryFn() {
      const { events, truncated, charset } = await invoke('logs.read', { logId })
      // Translated here and sent along, so the worker needs no translations.
      const fullScreenNote = i18n.t('logs:viewer.fullScreenOmitted')
      return { text: await decodeInWorker({ events, charset, fullScreenNote }), truncated }
    },
    placeholderData: keepPreviousData,
    structuralSharing: false,
  })
}

/** An error has been shown already. */
export async function exportLog({ id, hostLabel, startedAt }: LogView, format: LogFormat): Promise<void> {
  const isText = format === 'txt'
  const path = await pickSavePath({
    title: i18n.t(isText ? 'logs:export.titleText' : 'logs:export.titleCast'),
    defaultPath: `${exportFileStem(hostLabel, startedAt)}.${format}`,
    filters: [{ name: i18n.t(isText ? 'logs:export.filterText' : 'logs:export.filterCast'), extensions: [format] }],
  })
  // Without a chosen path nothing is written, and no message appears.
  if (path === undefined) return
  try {
    const { bytes } = await invoke('logs.export', { logId: id, format, path })
    const description = i18n.t('logs:export.doneDetail', { size: formatLogSize(bytes), path })
    toast({ title: i18n.t('logs:export.done'), description, variant: 'success' })
  } catch (error) {
    notifyError(error, i18n.t('logs:export.failed'))
  }
}

/** In a worker, because a large log of ten megabytes takes half a second. */
function decodeInWorker(request: LogTextRequest): Promise<string> {
  // Each call has its own worker, so an answer cannot belong to another request.
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const worker = new Worker(new URL('./log-text-worker.ts', import.meta.url), { type: 'module' })
  worker.onmessage = ({ data }: MessageEvent<string>) => resolve(data)
  // An exception in the worker arrives as an event; without this the promise would stay pending.
  worker.onerror = ({ message }) => reject(internalError('INTERNAL', message))
  worker.postMessage(request)
  // Ends the worker after success and failure alike.
  return promise.finally(() => worker.terminate())
}
