import { checkMessage, lineSplitter, MAX_LINE_BYTES } from '#rpc/lines'
import type { LineTransport } from '#rpc/peer'
import { log } from './log.ts'

/** The application at the other end of standard input and output. */
export function stdioTransport(): LineTransport {
  const { stdin, stdout } = process
  // The application is gone. "end" on standard input follows.
  stdout.on('error', () => {})
  return {
    send(text) {
      checkMessage(text)
      const line = `${text}\n`
      // What has to wait is kept outside the heap. A flood of output can be 4 MB ahead of the application, and each
      // collection would copy that while all terminals wait.
      stdout.write(stdout.writableLength > 0 ? Buffer.from(line) : line)
    },
    onMessage(callback) {
      const onOversize = (bytes: number): void => log('warn', 'dropped oversized message', { bytes })
      const read = lineSplitter(MAX_LINE_BYTES, callback, onOversize)
      stdin.on('data', read)
      return () => stdin.off('data', read)
    },
    onClose(callback) {
      const onClose = (): void => callback()
      stdin.once('close', onClose)
      return () => stdin.off('close', onClose)
    },
    close: () => stdin.destroy(),
  }
}
