/*
 * Drives `ShareRequests` through the life of one hosted share and compares the requests it raises
 * with those it settles. The notify stub builds each id from the kind of request and the guest's
 * name, so a settled id shows whose request it was.
 */
import { expect, test } from 'vitest'
import type { ShareStateView } from '#contract/ipc/views/share'
import type { NotificationRecord } from '#core-model/notifications/notifications'
import { ShareRequests } from './shares.ts'

test('what a guest has asked for is settled by its answer, and by the end of the share', () => {
  const asked: (string | null | undefined)[] = []
  const settled: string[] = []
  const requests = new ShareRequests(
    ({ params }) => {
      const id = `${params?.detailKey} ${params?.detailName}`
      asked.push(id)
      return { id } as NotificationRecord
    },
    (id) => settled.push(id),
    () => 'web',
  )
  const guest = (name: string) => ({ userId: name, name })
  const tell = (fields: Partial<ShareStateView>) =>
    requests.state({
      shareId: 's',
      role: 'host',
      sessionId: 'sess_1',
      participants: [],
      controller: 'me',
      hasControl: true,
      ended: false,
      ...fields,
    })

  tell({ waiting: [guest('ada'), guest('bob')] })
  tell({ waiting: [guest('bob')] })
  expect([asked.length, settled.splice(0)]).toEqual([2, ['share.request.join ada']])
  // While the controller is still `me`, the next state keeps this request open; the change to
  // `ada` settles it.
  requests.controlRequest('s', 'ada')
  tell({ waiting: [guest('bob')] })
  expect(settled).toEqual([])
  tell({ waiting: [guest('bob')], controller: 'ada' })
  expect(settled.splice(0)).toEqual(['share.request.control ada'])
  // Ending the share empties the guest list, so Bob's join settles too.
  tell({ ended: true })
  expect([asked.length, settled]).toEqual([3, ['share.request.join bob']])
})
