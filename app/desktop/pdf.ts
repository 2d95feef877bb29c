import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBrowser } from './browser.ts'
import type { DevTools } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import { withTimeout } from './timeout.ts'

const A4_INCHES = { paperWidth: 8.27, paperHeight: 11.69 }
const PRINT_TIMEOUT_MS = 120_000

/** Prints in a separate browser: the one that shows windows cannot print a hidden page. */
export async function printPdf(html: string, { landscape }: { landscape: boolean }): Promise<Uint8Array> {
  const profile = await mkdtemp(join(tmpdir(), 'print-'))
  try {
    const browser = await startBrowser(profile, '--headless=new')
    return await withTimeout(PRINT_TIMEOUT_MS, 'The browser', print(browser.devTools, html, landscape)).finally(() =>
      browser.end(),
    )
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function print(devTools: DevTools, html: string, landscape: boolean): Promise<Uint8Array> {
  const { root } = devTools
  root.on('Fetch.requestPaused', ({ requestId }) => {
    root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(ignoreGone)
  })
  await root.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  const { targetId } = await root.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
  const page = devTools.session(sessionId)
  await page.send('Emulation.setScriptExecutionDisabled', { value: true })
  await page.send('Page.setDocumentContent', { frameId: targetId, html })
  const { data } = await page.send('Page.printToPDF', { ...A4_INCHES, landscape, printBackground: true })
  // Base64 from a browser that speaks JSON; otherwise bytes, which pass unchanged.
  return Buffer.from(data, 'base64')
}
