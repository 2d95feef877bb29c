/*
 * Plays the browser over two in-memory streams, so that a `Page` can be led through three
 * documents. CBOR events written to one stream make it connect, and the commands it writes to the
 * other show which context it addresses.
 */
import { PassThrough } from 'node:stream'
import { expect, onTestFinished, test } from 'vitest'
import { decodeCbor, encodeCbor } from './cbor.ts'
import { DevTools } from './devtools.ts'
import { messageCodec } from './page/message.ts'
import { CALL } from './page-script.ts'
import { Page } from './page.ts'
import { soon } from '../../test/desktop/private-desktop.ts'

const ORIGIN = 'https://notes.invalid'

test('a page stays connected if the one before it still appears after it was requested', async () => {
  const [fromBrowser, toBrowser] = [new PassThrough(), new PassThrough()]
  const evaluated: unknown[] = []
  toBrowser.on('data', (data: Buffer) => {
    const { method, params } = decodeCbor(data) as { method: string; params?: { contextId?: number } }
    // Pings and the simulated click carry no context id, so only calls aimed at a document are
    // recorded.
    if (method === 'Runtime.evaluate' && params?.contextId) evaluated.push(params.contextId)
  })
  const heard: string[] = []
  const ignore = () => {}
  const page = new Page(
    new DevTools(fromBrowser, toBrowser),
    { targetId: 'page', sessionId: 'session' },
    { origin: ORIGIN, address: `${ORIGIN}/`, script: '', decorScript: '', background: '#ffffff', hangTimeoutMs: 1e6 },
    {
      received: (channel) => heard.push(channel),
      asked: ignore,
      told: ignore,
      loaded: ignore,
      navigating: () => heard.push('navigating'),
      unreachable: ignore,
      complained: ignore,
      closeWanted: ignore,
      gone: ignore,
    },
  )
  onTestFinished(() => page.dispose())

  const tell = (method: string, params: object) =>
    fromBrowser.write(encodeCbor({ method, sessionId: 'session', params }))
  async function start(id: number): Promise<void> {
    const context = { id, origin: ORIGIN, auxData: { frameId: 'page', isDefault: true } }
    // The page takes a binding call only from the context it accepted last, so this event has to
    // come first.
    tell('Runtime.executionContextCreated', { context })
    const { text } = messageCodec().pack(['send', `hello ${id}`])
    tell('Runtime.bindingCalled', { name: CALL, executionContextId: id, payload: text })
    await soon(() => heard.at(-1)).toBe(`hello ${id}`)
  }
  await start(1)
  page.documentRequested()
  // The first request has already closed the link, so this one adds no further "navigating".
  page.documentRequested()
  await start(2)
  // Context 3 replaces 2 without another request, which gives the second "navigating".
  await start(3)
  page.link?.send('news', [])
  await soon(() => evaluated).toEqual([3])
  expect(heard).toEqual(['hello 1', 'navigating', 'hello 2', 'navigating', 'hello 3'])
})
