import type { WebSocket } from 'ws'
import type { z } from 'zod'
import { readForeignMessage } from '#core-model/foreign-json'

/** Passes on messages that match the schema, with their text. Ignores all others. */
export function listen<Message>(
  socket: WebSocket,
  schema: z.ZodType<Message>,
  hear: (message: Message, text: string) => void,
): void {
  socket.on('message', (data, isBinary) => {
    if (isBinary || !Buffer.isBuffer(data)) return
    const message = readForeignMessage(schema, data)
    if (message !== undefined) hear(message, data.toString())
  })
}
