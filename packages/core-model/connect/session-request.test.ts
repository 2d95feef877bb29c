/*
 * Checks which requests to open a session are accepted, and where a refusal is reported. Each case
 * goes through `refusals`, which adds the fields that the case does not care about. The last test
 * looks at the parsed result instead, because parsing also rewrites addresses.
 */
import { expect, test } from 'vitest'
import { SessionOpenRequest, type SessionTarget } from './session-request.ts'

const size = { cols: 80, rows: 24, paneId: 'pane' }
const hostId = '0190a1b2-0000-7000-8000-000000000000'
const quick = { username: '', address: 'host.example', port: 22 }
const serial = { path: '/dev/ttyUSB0', baud: 115200, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' }

/** The paths and messages of all validation errors. */
function refusals(request: object): string[] {
  // The request is spread last, so a case can replace the size or the protocol. A case without a
  // protocol is tested as `ssh`. An accepted request has no error and gives an empty list.
  const issues = SessionOpenRequest.safeParse({ ...size, protocol: 'ssh', ...request }).error?.issues ?? []
  return issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
}

test.each([
  { target: { hostId }, tmuxSession: 'web-1' },
  { target: { quick: { ...quick, jump: Array(8).fill(quick) } }, protocol: 'mosh' },
  { target: { local: { cwd: 'C:\\Users\\me' } }, protocol: 'local' },
  { target: { serial }, protocol: 'serial' },
])('%j is accepted', (request) => expect(refusals(request)).toEqual([]))

// Exactly one refusal is expected for each row. A bad folder or address is reported at its own
// field, but a target that fits no form is reported as a whole: two kinds of target at once, nine
// jump hosts where eight are allowed, or `stopBits` as a number instead of a string.
test.each([
  [{ target: { local: { cwd: '/tmp\nrm' } }, protocol: 'local' }, 'target.local.cwd: Not a usable folder'],
  [{ target: { local: { cwd: '' } }, protocol: 'local' }, 'target.local.cwd: Not a usable folder'],
  [{ target: { quick: { ...quick, address: 'a b' } } }, 'target.quick.address: Invalid IPv4/IPv6/hostname'],
  [{ target: { hostId }, protocol: 'local' }, 'protocol: Protocol does not match target'],
  [{ target: { local: {} } }, 'protocol: Protocol does not match target'],
  [{ target: { serial }, protocol: 'telnet' }, 'protocol: Protocol does not match target'],
  [{ target: { hostId, quick } }, 'target: Invalid input'],
  [{ target: { serial: { ...serial, stopBits: 1 } }, protocol: 'serial' }, 'target: Invalid input'],
  [{ target: { quick: { ...quick, jump: Array(9).fill(quick) } } }, 'target: Invalid input'],
  [{ target: { hostId }, cols: 0 }, expect.stringMatching(/^cols: /)],
  [{ target: { hostId }, tmuxSession: 'a b' }, expect.stringMatching(/^tmuxSession: /)],
])('%j is refused', (request, refusal) => expect(refusals(request)).toEqual([refusal]))

test('brackets around an address are removed, also for jump hosts', () => {
  const target: SessionTarget = {
    quick: { ...quick, address: ' [2001:db8::1] ', jump: [{ ...quick, address: '[::1]' }] },
  }
  expect(SessionOpenRequest.parse({ ...size, protocol: 'ssh', target }).target).toEqual({
    quick: { ...quick, address: '2001:db8::1', jump: [{ ...quick, address: '::1' }] },
  })
})
