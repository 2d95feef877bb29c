import { afterEach, expect, test } from 'vitest'
import { type TestContainer, startContainer } from '../../../test/container.ts'

let main: TestContainer
afterEach(() => main.close())

test('the core starts with the first session, and none is made after the close', async () => {
  main = await startContainer()
  expect(main.sidecar.running).toBe(false)
  await main.invoke('session.open', { target: { local: {} }, protocol: 'local', paneId: 'pane', cols: 80, rows: 24 })
  await main.until('session.data')
  await main.container.close()
  await expect(main.container.sessions()).rejects.toMatchObject({ code: 'CLOSED' })
})
