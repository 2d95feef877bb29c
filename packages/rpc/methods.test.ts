/*
 * Checks the message tables, the error conversion and the base64 functions that both sides of the
 * connection share. The schemas are reached by method name through `paramsSchema` and
 * `resultSchema`, as strings. Errors go through their wire form and back.
 */
import { expect, test } from 'vitest'
import { decodeBase64, encodeBase64 } from './base64.ts'
import { RpcError, rpcErrorKindOf } from './errors.ts'
import { paramsSchema, REQUEST_METHODS, resultSchema } from './methods.ts'

/**
 * With the defaults, a valid knock; the rows below change one value at a time to pass a limit.
 */
const knock = (count: number, delayMs = 0) => ({ ports: Array(count).fill({ port: 1, proto: 'tcp' }), delayMs })
const open = (knocks: object) => ({
  hops: [{ label: '', endpoint: { host: 'h', port: 22 }, auth: { username: 'u', allowPrompt: true }, knock: knocks }],
})
const list = (target: object) => ({ target, path: '/' })
const line = { path: '/dev/ttyS0', baud: 9600, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' }

// Each limit is tried from both sides where it matters: 16 ports with 10,000 ms pass, while 17
// ports or 10,001 ms fail. The "stream.data" rows exercise the handwritten check, which refuses
// the extra `more` because it counts exactly three keys.
test.each<[string, unknown, boolean]>([
  ['conn.open', open(knock(16, 10_000)), true],
  ['conn.open', open(knock(17)), false],
  ['conn.open', open(knock(1, 10_001)), false],
  ['fs.list', list({ kind: 'sftp', sftpId: 'a' }), true],
  ['fs.list', list({ kind: 'sftp' }), false],
  ['fs.list', list({ kind: 'sftp', sftpId: '' }), false],
  ['fs.list', list({ kind: 'local', sftpId: 'a' }), false],
  ['serial.open', { ...line, baud: 4_000_000 }, true],
  ['serial.open', { ...line, baud: 49 }, false],
  ['serial.open', { ...line, dataBits: 9 }, false],
  ['serial.open', { ...line, stopBits: 1 }, false],
  ['keys.generate', { type: 'sk-ecdsa', application: 'web:x' }, false],
  ['stream.data', { sid: 's', seq: 1, data: 'YQ==' }, true],
  ['stream.data', { sid: 's', seq: 1, data: '' }, true],
  ['stream.data', { sid: 's', seq: 1, data: 'YQ' }, false],
  ['stream.data', { sid: 's', seq: 1, data: 'YQ=' }, false],
  ['stream.data', { sid: 's', seq: 1, data: 'YW-_' }, false],
  ['stream.data', { sid: 's', seq: 1, data: 'YW  Jj' }, false],
  ['stream.data', { sid: 's', seq: 0, data: '' }, false],
  ['stream.data', { sid: 's', seq: 1, data: '', more: 1 }, false],
  ['core.log', { level: 'info', msg: '', attrs: { any: [1] } }, true],
  ['core.log', { level: 'info', msg: '', other: 1 }, false],
])('%s %j is valid: %s', (method, params, valid) => {
  expect(paramsSchema(method)!.safeParse(params).success).toBe(valid)
})

test('only methods in the tables are known', () => {
  // Has to be adjusted whenever a request method is added or removed.
  expect(REQUEST_METHODS).toHaveLength(64)
  // Names that every object inherits must not pass for methods.
  expect(paramsSchema('toString')).toBeUndefined()
  expect(resultSchema('constructor')).toBeUndefined()
})

// A kind in the data wins over the code, and an empty one counts as missing: 1110 then gives
// HOP_FAILED. An unknown code becomes INTERNAL but keeps its number, and `kind` does not stay
// among the details.
test.each([
  [{ code: 1103, message: 'm' }, 'NETWORK_UNREACHABLE', 1103, undefined],
  [{ code: 4242, message: 'm' }, 'INTERNAL', 4242, undefined],
  [{ code: 1110, message: 'm', data: { kind: '', hop: 1 } }, 'HOP_FAILED', 1110, { hop: 1 }],
  [{ code: 7, message: 'm', data: { kind: 'NEW_ONE' } }, 'NEW_ONE', 7, undefined],
])('error %j is read as %s', (wire, kind, rpcCode, details) => {
  const error = RpcError.fromWire(wire)
  expect([error.kind, error.rpcCode, error.details]).toEqual([kind, rpcCode, details])
})

test('an error is transmitted with its details', () => {
  // The details bring a `kind` of their own, which must not replace that of the error.
  const error = new RpcError('HOP_FAILED', 'Hop 1 failed', { hop: 1, kind: 'lost' })
  expect(RpcError.fromWire(error.toWire())).toMatchObject({ code: 'HOP_FAILED', rpcCode: 1110, details: { hop: 1 } })
  expect(RpcError.fromData(error.toData()).toData()).toEqual(error.toData())
  expect(new RpcError('NEEDS_INPUT').rpcCode).toBe(1000)
  expect([rpcErrorKindOf(2101), rpcErrorKindOf(4242)]).toEqual(['TRANSFER_FAILED', 'INTERNAL'])
})

test('bytes survive encoding and decoding', () => {
  const bytes = Uint8Array.from({ length: 256 }, (_, index) => index)
  // Lengths 0 to 3 cover every kind of padding, and 256 every byte value: 1 byte gives 4
  // characters, 256 give 86 * 4 = 344.
  for (const end of [0, 1, 2, 3, 256]) {
    const text = encodeBase64(bytes.subarray(0, end))
    expect(text).toHaveLength(Math.ceil(end / 3) * 4)
    expect(Uint8Array.from(decodeBase64(text))).toEqual(bytes.subarray(0, end))
  }
})
