/*
 * Compares the lists of invoke and send channels with the router, so a failure names each channel
 * without a handler.
 */
import { expect, test } from 'vitest'
import { INVOKE_CHANNELS, SEND_CHANNELS } from '#contract/ipc/channels'
import { containerForTest } from '../../../test/main/container.ts'

test('every channel has a handler', async () => {
  const { router } = await containerForTest()
  expect([...INVOKE_CHANNELS, ...SEND_CHANNELS].filter((channel) => !router.hasHandler(channel))).toEqual([])
})
