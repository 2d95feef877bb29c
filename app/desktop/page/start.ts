import type { guardPage } from './guards.ts'
import type { messageCodec } from './message.ts'
import type { openPort, PagePort, Take } from './port.ts'

export interface PageStart {
  messageCodec: typeof messageCodec
  openPort: typeof openPort
  guardPage: typeof guardPage
  /** Reaches the main process. */
  call: (text: string) => void
  platform: string
  receiverUrl: string
  /** The application's own part. */
  bridge: (port: PagePort) => void
}

/** Runs before the page, in its top frame. Like all functions here it is sent as text: what it uses comes as arguments. */
export function startPage({ messageCodec, openPort, guardPage, call, platform, receiverUrl, bridge }: PageStart): void {
  const { port, take } = openPort(messageCodec(), call, platform)
  Object.defineProperty(globalThis, 'desktopTake', { value: take })

  const id = crypto.randomUUID()
  const receiver = new Worker(`${receiverUrl}?${id}`)
  receiver.onmessage = ({ data }: MessageEvent<'ready' | Parameters<Take>[]>) => {
    if (data === 'ready') port.send('desktop:receiver', id)
    else for (const message of data) take(...message)
  }

  for (const event of ['focus', 'blur', 'resize', 'visibilitychange'])
    addEventListener(event, () => port.send('desktop:state', document.hasFocus()), true)
  // Asks the main process whether the window may close; it answers the question that the browser would show.
  addEventListener('beforeunload', (event) => event.preventDefault())
  guardPage()
  bridge(port)
}
