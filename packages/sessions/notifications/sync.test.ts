import { expect, test } from 'vitest'
import type { SyncState } from '#core-model/account/sync-records'
import { syncReporter } from './sync.ts'

test('each sync error is reported once until sync works again, and an item that is too large is reported once', () => {
  const told: unknown[] = []
  const report = syncReporter(({ params }) => {
    told.push(params)
    return null
  })
  const states: Omit<SyncState, 'pending'>[] = [
    { status: 'error', error: 'INTERNAL' },
    { status: 'syncing' },
    { status: 'error', error: 'INTERNAL' },
    { status: 'idle', tooLarge: 'long' },
    { status: 'syncing', tooLarge: 'long' },
    { status: 'idle', tooLarge: 'long' },
    { status: 'error', error: 'INTERNAL' },
  ]
  for (const state of states) report({ ...state, pending: 1 })
  expect(told).toEqual([{ code: 'INTERNAL' }, { code: 'SYNC_ITEM_TOO_LARGE', name: 'long' }, { code: 'INTERNAL' }])
})
