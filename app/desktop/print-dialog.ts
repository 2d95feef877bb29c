import type { DevTools } from './devtools.ts'

/** Of the browser's print dialog. A page that prints stands still until its dialog closes. */
export const PRINT_DIALOG = 'chrome://print/'

/** Only the dialog's own script ends it: closed in any other way, it leaves its page standing still. */
const CANCEL = `chrome.send('closePrintPreviewDialog'); chrome.send('dialogClose')`

export const isPrinting = async (devTools: DevTools): Promise<boolean> => (await printDialogs(devTools)).length > 0

/** In every window: a dialog does not tell whose it is. */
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
