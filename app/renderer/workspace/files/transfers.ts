import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import type { EventPayload } from '#contract/ipc/messages'
import type { UnfinishedXfer, XferBulkResult, XferView } from '#contract/ipc/views/transfers'
import { Emitter } from '#core-model/emitter'
import { endedLongAgo } from '#core-model/files/transfer-queue'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../../bridge.ts'
import { onAppUnblocked } from '../../state/lock.ts'
import { ignoreFailure, stopAll } from '../../state/subscriptions.ts'
import { without } from '../../state/without.ts'

export type TransferItem = XferView
export type TransferSource = TransferItem['src']
export type TransferDestination = TransferItem['dst']
export type FsTarget = TransferSource['target']
type ConflictRule = InvokePayload<'xfer.start'>['conflict']

/** A copy of the main process's queue. It changes with every progress event, so select as little as possible. */
export const useTransfersStore = create<{ items: Record<string, TransferItem>; order: string[] }>(() => ({
  items: {},
  order: [],
}))
export const useUnfinishedStore = create<{ list: UnfinishedXfer[] }>(() => ({ list: [] }))
export const useTransfersPanel = create(() => ({ open: false }))

/** The id of the panel's element. */
export const TRANSFERS_PANEL_ID = 'sftp-transfers-panel'

const { getState, setState } = useTransfersStore
const endings = new Emitter<[TransferItem]>(createLogger('transfers').warn, 'transfer listener threw')

export const setTransfersPanelOpen = (open: boolean): void => useTransfersPanel.setState({ open })

export const isRunning = ({ status }: TransferItem): boolean => status === 'queued' || status === 'running'
export const isActive = (item: TransferItem): boolean => isRunning(item) || item.status === 'paused'
export const isFinished = (item: TransferItem): boolean => !isActive(item)

export const usesChannel = ({ src, dst }: TransferItem, sftpId: string): boolean =>
  [src.target, dst.target].some((target) => target.kind === 'sftp' && target.sftpId === sftpId)

/** Called once for each finished transfer that this window knows. Returns the unsubscribe function. */
export const onTransferDone = (listener: (item: TransferItem) => void): (() => void) => endings.on(listener)

/** If the main process refuses a request, the promise rejects and the store stays unchanged. */
export const transfers = {
  async start(src: TransferSource, dst: TransferDestination, conflict: ConflictRule = 'ask'): Promise<string> {
    return track(startedItem(await invoke('xfer.start', { src, dst, conflict }), src, dst))
  },

  /** Loads transfers that another window has started. */
  async refresh(): Promise<void> {
    adoptAll(await listViews())
  },

  async cancel(xferId: string): Promise<void> {
    await invoke('xfer.cancel', { xferId })
  },

  pause: (xferId: string): Promise<void> => thenRefresh(invoke('xfer.pause', { xferId }), xferId),
  resume: (xferId: string): Promise<void> => thenRefresh(invoke('xfer.resume', { xferId }), xferId),
  pauseAll: (): Promise<XferBulkResult> => thenRefresh(invoke('xfer.pauseAll')),
  resumeAll: (): Promise<XferBulkResult> => thenRefresh(invoke('xfer.resumeAll')),

  async retry(xferId: string): Promise<string | undefined> {
    const old = getState().items[xferId]
    if (!old) return undefined
    const started = await invoke('xfer.retry', { xferId })
    // The updated transfer has the new channels that replace closed ones.
    const { src, dst } = (await viewOf(started.xferId)) ?? old
    transfers.remove(xferId)
    return track(startedItem(started, src, dst))
  },

  async resumeUnfinished(id: string): Promise<string> {
    const started = await invoke('xfer.unfinished.resume', { id, connect: true })
    const view = await viewOf(started.xferId)
    if (view) track(startedItem(started, view.src, view.dst))
    refreshUnfinished()
    return started.xferId
  },

  async discardUnfinished(id: string): Promise<void> {
    await invoke('xfer.unfinished.discard', { id, connect: true }).finally(refreshUnfinished)
  },

  /** Removes it from this window only. */
  remove(xferId: string): void {
    setState(({ items, order }) => ({ items: without(items, xferId), order: order.filter((id) => id !== xferId) }))
  },

  list: (): TransferItem[] => getState().order.map((id) => getState().items[id]!),

  clearFinished(): void {
    replaceAll(transfers.list().filter(isActive))
    ignoreFailure(invoke('xfer.clearFinished').finally(refreshUnfinished))
  },
}

function refreshUnfinished(): void {
  ignoreFailure(invoke('xfer.unfinished.list').then((list) => useUnfinishedStore.setState({ list })))
}

/** Synchronizes the stores with the main process. Use it once in each window. */
export function useTransfersSync(onDone?: (item: TransferItem) => void): void {
  const tell = useEffectEvent((item: TransferItem) => onDone?.(item))
  useEffect(() => {
    let isMounted = true
    function load(): void {
      ignoreFailure(invoke('xfer.list').then((views) => isMounted && adoptAll(views)))
      refreshUnfinished()
    }
    load()
    return stopAll(
      () => (isMounted = false),
      onTransferDone(tell),
      // If the window started locked, its first request was refused.
      onAppUnblocked(() => getState().order.length === 0 && load()),
      on('xfer.progress', ({ xferId, paused, isCutOff = false, ...progress }) =>
        update(xferId, { ...progress, isCutOff, status: paused ? 'paused' : 'running' }),
      ),
      on('xfer.done', finish),
      on('xfer.swept', refreshUnfinished),
    )
  }, [])
}

function startedItem(started: InvokeAnswer<'xfer.start'>, src: TransferSource, dst: TransferDestination): TransferItem {
  return {
    ...started,
    src,
    dst,
    status: 'running',
    bytesDone: 0,
    filesDone: 0,
    currentPath: src.paths[0] ?? '',
    rateBps: 0,
    etaMs: null,
    skipped: 0,
    ...(src.target.kind === 'sftp' && dst.target.kind === 'sftp' && { verifyAll: true }),
    startedAt: Date.now(),
  }
}

function track(item: TransferItem): string {
  const { xferId } = item
  replaceAll([...transfers.list().filter((other) => other.xferId !== xferId), item])
  setTransfersPanelOpen(true)
  // Brings the names of the hosts. A short transfer ends before its start is answered, and its last event found no item.
  void viewOf(xferId).then((view) => view && update(xferId, isFinished(view) ? view : { src: view.src, dst: view.dst }))
  return xferId
}

function finish({ xferId, ...outcome }: EventPayload<'xfer.done'>): void {
  const item = getState().items[xferId]
  // The last progress event may have been sent before the last byte.
  const whole = item &&
    outcome.status === 'ok' && {
      bytesDone: item.totalBytes,
      filesDone: Math.max(item.filesDone, item.totalFiles - outcome.skipped),
    }
  update(xferId, { ...outcome, ...whole, finishedAt: Date.now() })
  refreshUnfinished()
}

/** Neither creates an item nor changes a finished one, so events and answers may come in any order. */
function update(xferId: string, patch: Partial<TransferItem>): void {
  const { items } = getState()
  const before = items[xferId]
  if (!before || isFinished(before)) return
  const item = { ...before, ...patch }
  setState({ items: { ...items, [xferId]: item } })
  if (isFinished(item)) endings.emit(item)
}

/** Keeps transfers that this window has started meanwhile. */
function adoptAll(views: TransferItem[]): void {
  replaceAll([...views.filter(({ xferId }) => !getState().items[xferId]), ...transfers.list()])
}

function replaceAll(list: TransferItem[]): void {
  const old = new Set(endedLongAgo(list))
  const kept = list.filter((item) => !old.has(item))
  setState({ items: Object.fromEntries(kept.map((item) => [item.xferId, item])), order: kept.map((i) => i.xferId) })
}

/** Without an id, all may have changed. */
async function thenRefresh<Answer>(request: Promise<Answer>, changed?: string): Promise<Answer> {
  const answer = await request
  const views = changed === undefined ? await listViews() : [await viewOf(changed)]
  for (const view of views) {
    if (!view) continue
    const { xferId, status, src, dst, rateBps, etaMs } = view
    update(xferId, isFinished(view) ? view : { status, src, dst, rateBps, etaMs })
  }
  return answer
}

// If these fail, events still update the store.
const viewOf = (xferId: string): Promise<TransferItem | null> => invoke('xfer.get', { xferId }).catch(() => null)
const listViews = (): Promise<TransferItem[]> => invoke('xfer.list').catch(() => [])
