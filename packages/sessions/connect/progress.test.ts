/*
 * Fills the connect tracker and the connection logs past their limits, and checks which entries
 * are dropped and which must stay.
 */
import { expect, test } from 'vitest'
import { ConnectionLogs, LOG_MAX_CONNS, LOG_MAX_ENTRIES } from './connection-logs.ts'
import { ConnectTracker, MAX_TRACKED } from './progress.ts'

test('above its limit the tracker drops the connect that finished first, never one in progress', () => {
  const tracker = new ConnectTracker(() => 0)
  const begin = (id: string) => tracker.apply(id, { type: 'begin', protocol: 'ssh', label: id })
  for (let index = 0; index < MAX_TRACKED; index++) begin(String(index))
  // Each change moves an entry to the end of the map, so 7 now stands before 3 although it began
  // later, and it is the first to be dropped.
  for (const id of ['7', '3']) tracker.apply(id, { type: 'ready' })
  begin('one more')
  expect(['0', '3', '7'].map((id) => tracker.get(id)?.phase)).toEqual(['connecting', 'ready', undefined])
  for (const id of ['two more', 'three more']) begin(id)
  // The second extra connect pushes out 3. By the third, nothing has finished, so the tracker goes
  // one above its limit.
  expect(tracker.list()).toHaveLength(MAX_TRACKED + 1)
})

test('logs keep their newest entries and connections, and are read by time', () => {
  const logs = new ConnectionLogs()
  const say = (connId: string, ts: number) => logs.append({ connId, ts, level: 'info', msg: connId })
  for (let index = 0; index < LOG_MAX_CONNS; index++) say(String(index), 2)
  // This makes one entry and one connection too many: `long@0` and the whole log of connection 0
  // are dropped.
  for (let ts = 0; ts <= LOG_MAX_ENTRIES; ts++) say('long', ts)
  const entries = logs.read(['0', 'long', '1'])
  expect(entries).toHaveLength(LOG_MAX_ENTRIES + 1)
  expect(entries.slice(0, 4).map(({ msg, ts }) => `${msg}@${ts}`)).toEqual(['long@1', 'long@2', '1@2', 'long@3'])
})
