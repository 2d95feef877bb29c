/*
 * Checks in a real window frame that the features load and that together they register a handler
 * for each action id.
 */
import { expect, test } from 'vitest'
import { ACTION_IDS } from '#core-model/settings/shortcuts'
import { openWindow } from '../../../test/window/frame.tsx'
import { hasAction } from '../commands/actions.ts'
import { loadFeatures } from './features.ts'

test('every menu entry and every shortcut has a feature that handles it', async () => {
  await openWindow()
  // A failed load resolves as a feature id instead of rejecting, so the list must be empty.
  expect(await loadFeatures()).toEqual([])
  await expect.poll(() => ACTION_IDS.filter((id) => !hasAction(id))).toEqual([])
})
