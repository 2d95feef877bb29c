import { guardPage } from './page/guards.ts'
import { messageCodec } from './page/message.ts'
import { openPort } from './page/port.ts'
import { startReceiver } from './page/receiver.ts'
import { startPage } from './page/start.ts'

/** The function through which a page reaches the main process. */
export const CALL = 'desktopCall'
export const RECEIVER_PATH = '/desktop-receiver.js'

/** Runs in every frame before anything else. Only the top frame of the application's own page gets more than nothing. */
export function pageScript(origin: string, bridge: string): string {
  return `(() => {
const call = globalThis.${CALL}
delete globalThis.${CALL}
if (!call || top !== window || location.origin !== '${origin}' || location.pathname !== '/') return;
(${startPage.toString()})({
  messageCodec: ${messageCodec.toString()},
  openPort: ${openPort.toString()},
  guardPage: ${guardPage.toString()},
  call,
  platform: '${process.platform}',
  receiverUrl: '${RECEIVER_PATH}',
  bridge: ${bridge}
})
})()`
}

export function receiverScript(): string {
  return `(${startReceiver.toString()})()`
}
