/*
 * Drives a real Router through dispatchInvoke and checks the envelopes that come back: the order
 * of the checks before a handler runs, the form that a failure takes, and the check of a handler's
 * result. Each test makes its own router, so no handler or gate carries over.
 */
import { expect, test } from 'vitest'
import { internalError } from '#core-model/errors'
import { Router } from './router.ts'

const FROM = { senderId: 1 }

test('a request is checked for its name, by the gate, for a handler and by its schema, in that order', async () => {
  const router = new Router()
  // The payload stays the same and is invalid throughout, since 7 is not a string. So each code
  // shows which check came first.
  const ask = async (channel: string) => Object(await router.dispatchInvoke(channel, { ids: [7] }, FROM)).error
  router.setGate(() => internalError('LOCKED'))
  // Neither name has a handler yet, and the gate refuses everything. The misspelt name still fails
  // as unknown, and the correct one as locked rather than as not implemented.
  expect([(await ask('Entities.delete')).code, (await ask('entities.delete')).code]).toEqual([
    'UNKNOWN_CHANNEL',
    'LOCKED',
  ])
  router.setGate(undefined)
  expect((await ask('entities.delete')).code).toBe('NOT_IMPLEMENTED')
  router.handle('entities.delete', () => undefined)
  expect(await ask('entities.delete')).toMatchObject({
    code: 'VALIDATION',
    details: { issues: [{ path: ['ids', '0'] }] },
  })
})

test.each([
  [internalError('BUSY', 'Later', { id: 1 }), { code: 'BUSY', message: 'Later', details: { id: 1 } }],
  [Object.assign(new Error('Gone'), { code: 'ENOENT' }), { code: 'ENOENT', message: 'Gone' }],
  [Object.assign(new Error('Odd'), { code: 'odd' }), { code: 'INTERNAL', message: 'Odd' }],
  ['a text', { code: 'INTERNAL', message: 'a text' }],
])('the error for a handler that fails with %s', async (thrown, error) => {
  const router = new Router()
  router.handle('app.relaunch', () => Promise.reject(thrown))
  expect(await router.dispatchInvoke('app.relaunch', undefined, FROM)).toEqual({ ok: false, error })
})

test('a long result is validated completely, and stripped of unknown members', async () => {
  const router = new Router()
  const hosts = Array.from({ length: 4500 }, (_, n) => ({ id: String(n), label: 'web' }))
  router.handle('cli.take', () => hosts.map((host) => ({ ...host, password: 'secret' })))
  expect(await router.dispatchInvoke('cli.take', undefined, FROM)).toEqual({ ok: true, value: hosts })
  // The handler copies the hosts anew on each call, so this reaches the second dispatch. Only the
  // last of 4500 rows is wrong, which a check of the first rows alone would miss.
  Object.assign(hosts.at(-1)!, { label: 7 })
  expect(await router.dispatchInvoke('cli.take', undefined, FROM)).toMatchObject({ error: { code: 'INTERNAL' } })
})
