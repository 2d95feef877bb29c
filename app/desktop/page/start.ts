import type { learnFilePaths } from './file-paths.ts'
import type { messageCodec } from './message.ts'
import type { openPort, PagePort, Take } from './port.ts'

export interface PageStart {
  messageCodec: typeof messageCodec
  openPort: typeof openPort
  learnFilePaths: typeof learnFilePaths
  /** Sends a message to the main process. */
  call: (text: string) => void
  platform: string
  receiverUrl: string
  /** The application's bridge script. */
  bridge: (port: PagePort) => void
}

/**
 * Runs before the page, in its top frame. Like all functions here it is sent as source text: what it uses comes as
 * arguments.
 */
export function startPage({
  messageCodec,
  openPort,
  learnFilePaths,
  call,
  platform,
  receiverUrl,
  bridge,
}: PageStart): void {
  const { port, take } = openPort(messageCodec(), call)
  Object.defineProperty(globalThis, 'desktopTake', { value: take })
  // Tells the main process that the page can receive messages.
  port.send('desktop:hello')

  const id = crypto.randomUUID()
  const receiver = new Worker(`${receiverUrl}?${id}`)
  receiver.onmessage = ({ data }: MessageEvent<'ready' | Parameters<Take>[]>) => {
    if (data === 'ready') port.send('desktop:receiver', id)
    else for (const message of data) take(...message)
  }

  // On closing, the main process is told, and answers the question that the browser would show.
  let isReloading = false
  navigation.addEventListener('navigate', ({ navigationType }) => (isReloading = navigationType === 'reload'))
  addEventListener('beforeunload', (event) => isReloading || event.preventDefault())

  bridge({ ...port, platform, pathForFile: learnFilePaths(() => port.invoke('desktop:paths')) })
}
