import { type DragEvent, useState } from 'react'
import type { FsEntry } from '#core-model/files/fs-entry'
import { pathForFile } from '../../../bridge.ts'
import { LOCAL, fsTargetsEqual } from '../../../workspace/files/targets.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { pathsOf } from './entries.ts'
import { requestTransfer } from './pane-actions.ts'
import type { PaneModel } from './pane-model.ts'
import { type Folder, scopeOf } from './pane-state.ts'

export const DND_MIME = 'application/x-velmarch-sftp'

interface Dragged {
  id: string
  fsTarget: FsTarget
  paths: string[]
  side: PaneModel['side']
}

/**
 * What is being dragged in one of our windows. The drag itself carries only its id: any web page can give a drag our
 * type, and would otherwise choose which files a drop sends to a host.
 */
let dragged: Dragged | undefined
const otherWindows = new BroadcastChannel('velmarch.sftp-drag')
otherWindows.addEventListener('message', ({ data }: MessageEvent<Dragged | undefined>) => (dragged = data))

function setDragged(next: Dragged | undefined): void {
  dragged = next
  otherWindows.postMessage(next)
}

export function startDrag({ state: { folder }, side }: PaneModel, entry: FsEntry, { dataTransfer }: DragEvent): void {
  if (!folder) return
  const id = crypto.randomUUID()
  setDragged({ id, fsTarget: folder.target, paths: pathsOf(scopeOf(folder, entry)), side })
  addEventListener('dragend', () => setDragged(undefined), { once: true })
  dataTransfer.setData(DND_MIME, id)
  dataTransfer.effectAllowed = 'copy'
}

/**
 * Makes a list a drop target. Its folder rows need their index in `data-folder`. `dropDir` is the current destination.
 */
export function useDrop(pane: PaneModel) {
  const [dropDir, setDropDir] = useState<string>()

  function dirUnder({ path, sortedEntries }: Folder, { target }: DragEvent): string {
    const index = target instanceof Element ? target.closest('[data-folder]')?.getAttribute('data-folder') : undefined
    return (index && sortedEntries[Number(index)]?.path) || path
  }

  function onDragOver(event: DragEvent): void {
    const { folder } = pane.state
    if (!isAccepted(event) || !folder) return setDropDir(undefined)
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    setDropDir(dirUnder(folder, event))
  }

  function onDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDropDir(undefined)
  }

  function onDrop(event: DragEvent): void {
    setDropDir(undefined)
    if (!isAccepted(event)) return
    event.preventDefault()
    const { folder } = pane.state
    if (folder) copyDropped(pane, folder, event.dataTransfer, dirUnder(folder, event))
  }

  return { dropDir, dropProps: { onDragEnter: onDragOver, onDragOver, onDragLeave, onDrop } }
}

const isAccepted = ({ dataTransfer: { types } }: DragEvent) => types.includes('Files') || types.includes(DND_MIME)

function copyDropped(pane: PaneModel, { target, path }: Folder, data: DataTransfer, dir: string): void {
  const destination = { target, dir }
  // Items dragged out of a browser or an archive may not exist as files.
  const files = Array.from(data.files, pathForFile).filter(Boolean)
  if (files.length > 0) return requestTransfer(pane, { target: LOCAL, paths: files }, destination)

  if (!dragged || dragged.id !== data.getData(DND_MIME)) return
  if (dragged.side === pane.side && fsTargetsEqual(dragged.fsTarget, target) && dir === path) return
  requestTransfer(pane, { target: dragged.fsTarget, paths: dragged.paths }, destination)
}
