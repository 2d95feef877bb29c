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
  fsTarget: FsTarget
  paths: string[]
  side: unknown
}

export function startDrag({ state: { folder }, side }: PaneModel, entry: FsEntry, { dataTransfer }: DragEvent): void {
  if (!folder) return
  const dragged: Dragged = { fsTarget: folder.target, paths: pathsOf(scopeOf(folder, entry)), side }
  dataTransfer.setData(DND_MIME, JSON.stringify(dragged))
  dataTransfer.effectAllowed = 'copy'
}

/**
 * Makes a list a drop target. Its folder rows need their index in `data-folder`. `dropDir` is the current destination.
 */
export function useDrop(pane: PaneModel) {
  const [dropDir, setDropDir] = useState<string>()

  function dirUnder({ path, order }: Folder, { target }: DragEvent): string {
    const index = target instanceof Element ? target.closest('[data-folder]')?.getAttribute('data-folder') : undefined
    return (index && order[Number(index)]) || path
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

  const dragged = parseDragged(data.getData(DND_MIME))
  if (!dragged || (dragged.side === pane.side && fsTargetsEqual(dragged.fsTarget, target) && dir === path)) return
  requestTransfer(pane, { target: dragged.fsTarget, paths: dragged.paths }, destination)
}

/** The data may come from any program. */
function parseDragged(text: string): Dragged | undefined {
  try {
    const { fsTarget, paths, side } = JSON.parse(text)
    const isTarget = fsTarget.kind === 'local' || (fsTarget.kind === 'sftp' && typeof fsTarget.sftpId === 'string')
    const hasPaths = Array.isArray(paths) && paths.length > 0 && paths.every((path) => typeof path === 'string')
    return isTarget && hasPaths ? { fsTarget, paths, side } : undefined
  } catch {
    // Not JSON, or without a target: it was not dragged from a pane.
    return undefined
  }
}
