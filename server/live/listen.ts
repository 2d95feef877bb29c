import type { WebSocket } from 'ws'
import type { z } from 'zod'

/** Passes on messages that match the schema, with their text. Ignores all others. */
export function listen<Message>(
  socket: WebSocket,
  schema: z.ZodType<Message>,
  hear: (message: Message, text: string) => void,
): void {
  socket.on('message', (data, isBinary) => {
    if (isBinary || !Buffer.isBuffer(data)) return
    const text = data.toString()
    const message = schema.safeParse(parse(text))
    if (message.success) hear(message.data, text)
  })
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
