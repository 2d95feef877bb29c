import type { WindowOptions } from './desktop-shell.ts'
import { showBox } from './page/decor/box.ts'
import { addFrameControls } from './page/decor/frame.ts'
import { drawIcon } from './page/decor/icon.ts'
import { openLayer } from './page/decor/layer.ts'
import { showMenu } from './page/decor/menu.ts'
import { startDecor } from './page/decor/start.ts'
import { decorStyle } from './page/decor/style.ts'
import { learnFilePaths } from './page/file-paths.ts'
import { guardPage } from './page/guards.ts'
import { messageCodec } from './page/message.ts'
import { openPort } from './page/port.ts'
import { startReceiver } from './page/receiver.ts'
import { startPage } from './page/start.ts'

/** The functions through which a page, and the decor in it, call the main process. */
export const CALL = 'desktopCall'
export const DECOR_CALL = 'decorCall'
export const RECEIVER_PATH = '/desktop-receiver.js'

/** Runs in every frame before the page. Only the top frame of the application's own page gets more than the guards. */
export function pageScript(origin: string, bridge: string): string {
  const { platform } = process
  return `(() => {
const call = globalThis.${CALL}
delete globalThis.${CALL};
(${guardPage.toString()})('${platform}')
if (!call || !(${isOwnPage(origin)})) return;
(${startPage.toString()})({
  ${members({ messageCodec, openPort, learnFilePaths, platform, receiverUrl: RECEIVER_PATH })},
  call,
  bridge: ${bridge}
})
})()`
}

/** Creates the `Decor` in its own script world, as the global "decor". */
export function decorScript(origin: string, name: string, { title, chrome }: WindowOptions): string {
  const options = { css: decorStyle(name), title, isFrameless: chrome === 'frameless' }
  return `if (${isOwnPage(origin)}) globalThis.decor = (${startDecor.toString()})({
  ${members({ openLayer, showMenu, showBox, addFrameControls, drawIcon, ...options })},
  call: (text) => ${DECOR_CALL}(text)
})`
}

export function receiverScript(): string {
  return `(${startReceiver.toString()})()`
}

function isOwnPage(origin: string): string {
  return `top === window && location.origin === '${origin}' && location.pathname === '/'`
}

/** The members of an object literal, as source text. */
function members(values: object): string {
  return Object.entries(values)
    .map(([name, value]) => `${name}: ${typeof value === 'function' ? String(value) : JSON.stringify(value)}`)
    .join(',\n')
}
