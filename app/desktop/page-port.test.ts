/*
 * Feeds a port two numbered messages in reverse and checks the order in which its caller and
 * listener see them.
 */
import { expect, test } from 'vitest'
import { messageCodec } from './page/message.ts'
import { openPort } from './page/port.ts'

test('an event that arrives with an answer is delivered after it, however many awaits the caller has', async () => {
  const codec = messageCodec()
  const { port, take } = openPort(codec, () => {})
  const heard: unknown[] = []
  port.on('output', (text) => heard.push(text))
  void port.invoke('open').then(async (id) => heard.push(await Promise.resolve(id)))

  // Number 1 comes in before number 0, so the event has to wait for the answer.
  take(1, codec.pack(['send', 'output', 'first prompt']).text)
  take(0, codec.pack(['answer', 1, 'session']).text)
  await expect.poll(() => heard).toEqual(['session', 'first prompt'])
})
