import { LogEvent, type SessionLog } from '#core-model/terminal/session-log'

/** Encodes a line of a log: output with its time in seconds. */
export function encodeLogEvent(time: number, output: Uint8Array): string {
  const data = Buffer.from(output.buffer, output.byteOffset, output.length).toString('base64')
  return `[${time},"o","${data}"]\n`
}

/** The terminal's size from this time on, without which a line that was edited across rows cannot be read. */
export function encodeLogSize(time: number, { cols, rows }: Pick<SessionLog, 'cols' | 'rows'>): string {
  return `[${time},"r","${cols}x${rows}"]\n`
}

/** The length of the encoded line. */
export function logEventSize(time: number, output: Uint8Array): number {
  return `[${time},"o",""]\n`.length + 4 * Math.ceil(output.length / 3)
}

/** The events in a chunk. Skips invalid lines. */
export function eventsIn(chunk: Uint8Array): LogEvent[] {
  return new TextDecoder()
    .decode(chunk)
    .split('\n')
    .flatMap((line) => {
      const { success, data } = LogEvent.safeParse(parseJson(line))
      return success ? [data] : []
    })
}

function parseJson(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}
