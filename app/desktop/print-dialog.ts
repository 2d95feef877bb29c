import type { DevTools } from './devtools.ts'

/** The browser's print dialog. A page that prints is blocked until its dialog closes. */
export const PRINT_DIALOG = 'chrome://print/'

/** Only the dialog's own script can end it: closed in any other way, it leaves its page blocked. */
const CANCEL = `chrome.send('closePrintPreviewDialog'); chrome.send('dialogClose')`

export const isPrinting = async (devTools: DevTools): Promise<boolean> => (await printDialogs(devTools)).length > 0

/** Closes them in every window, since a dialog does not say which one it belongs to. */
export async function closePrintDialogs(devTools: DevTools): Promise<void> {
  for (const targetId of await printDialogs(devTools)) {
    const { sessionId } = await devTools.root.send('Target.attachToTarget', { targetId, flatten: true })
    await devTools.session(sessionId).send('Runtime.evaluate', { expression: CANCEL })
  }
}

async function printDialogs({ root }: DevTools): Promise<string[]> {
  const { targetInfos } = await root.send('Target.getTargets')
  return targetInfos.filter(({ url }) => url === PRINT_DIALOG).map(({ targetId }) => targetId)
}
