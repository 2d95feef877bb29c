import { LogEvent } from '#core-model/terminal/session-log'

/** Encodes a line of a log: output with its time in seconds. */
export function encodeLogEvent(time: number, output: Uint8Array): string {
  const data = Buffer.from(output.buffer, output.byteOffset, output.length).toString('base64')
  return `[${time},"o","${data}"]\n`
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
