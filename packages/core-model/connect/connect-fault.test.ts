import { expect, test } from 'vitest'
import { faultOf } from './connect-fault.ts'
import { ConnectFault } from './connect-progress.ts'

const fault = { kind: 'REFUSED', host: 'web', address: '10.0.0.1', port: 22, isProxy: false, said: 'no' }

test.each<[string, unknown]>([
  ['all fields', { ...fault, variant: 'key', user: 'root', from: 'jump', raw: 'ECONNREFUSED' }],
  ['an undefined field', { ...fault, from: undefined }],
  ['no machine', { kind: 'REFUSED' }],
  ['no kind', { host: 'web' }],
  ['words that are no text', { ...fault, said: { toString: 'no' } }],
  ['an unknown field', { ...fault, more: 1 }],
  ['nothing', undefined],
  ['a text', 'REFUSED'],
])('a fault is recognised as its schema does: %s', (_, value) => {
  expect(faultOf({ details: { fault: value } })).toEqual(ConnectFault.safeParse(value).data)
})
