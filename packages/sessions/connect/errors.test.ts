/*
 * Checks the sentences that describeConnectError builds from an RpcError. All rows share one
 * route, with gate as the first hop, web behind it and a proxy in front, and vary the error's
 * kind, hop and details. The error's code and rpcCode have to survive the new message.
 */
import { expect, test } from 'vitest'
import { RpcError } from '#rpc/errors'
import { describeConnectError } from './errors.ts'

const hop = (label: string, port: number) => ({
  label,
  endpoint: { host: `${label}.example`, port },
  auth: { username: 'ada', allowPrompt: false },
})
const route = { hops: [hop('gate', 22), hop('web', 2222)], proxy: { host: 'fe80::1', port: 3128 } }
/**
 * Nests the error as the core does for hops after the first. Hop 1 is web, so the sentence takes
 * the machine before it, gate, as the one that failed to get through.
 */
const behindGate = (kind: string, details = {}) =>
  new RpcError('HOP_FAILED', 'web: raw', { hop: 1, cause: new RpcError(kind, 'raw', details).toData() })

test.each([
  [behindGate('FORWARDING_REFUSED'), 'gate does not allow connections to web through it.'],
  [
    behindGate('TUNNEL_FAILED', { said: 'No route\nto host' }),
    'gate could not connect to web on port 2222. The answer was: “No route to host”',
  ],
  [new RpcError('NETWORK_UNREACHABLE', 'raw', { hop: 0, byProxy: true }), 'Proxy [fe80::1]:3128 has no route to gate.'],
  [
    new RpcError('NETWORK_UNREACHABLE', 'raw', { hop: 0 }),
    'This device has no route to gate. Check the network or the VPN.',
  ],
  [
    new RpcError('PROXY_FAILED', 'raw', { hop: 0, cause: new RpcError('DNS_FAILED', 'raw').toData() }),
    'The name fe80::1 could not be found.',
  ],
  [
    new RpcError('PROXY_FAILED', 'raw', { hop: 0, variant: 'command', said: 'token expired' }),
    'The ProxyCommand did not connect to gate. The answer was: “token expired”',
  ],
  [new RpcError('INVALID_PARAMS', 'Unknown token %x', { hop: 0 }), 'Unknown token %x'],
])('%j says who could not reach whom', (error, message) => {
  expect(describeConnectError(error, route)).toMatchObject({ code: error.code, rpcCode: error.rpcCode, message })
})
