/*
 * Connects uploads to the rest of the window: the events, the files handed to a terminal, the
 * strip over the pane and the question. The caller gets one function back for all four.
 */
import { on } from '../../bridge.ts'
import { registerDialog, registerPaneSlot } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { UploadQuestion, UploadStrip } from './UploadChrome.tsx'
import { dismissUpload, offerFiles, onUploadEvent } from './uploads.ts'

export function registerTerminalUploads(): () => void {
  return stopAll(
    on('terminal.upload', onUploadEvent),
    registerTerminalAddon({
      order: 50,
      // The pane's id is bound here, so files reach the right pane and its entry goes when the
      // addon is disposed.
      attach: ({ paneId }) => ({ onFiles: (files) => offerFiles(paneId, files), dispose: () => dismissUpload(paneId) }),
    }),
    registerPaneSlot({ id: 'upload', slot: 'overlay', order: 50, component: UploadStrip }),
    registerDialog('upload', UploadQuestion),
  )
}
