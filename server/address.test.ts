/*
 * Checks how the forwarded header becomes the address that rate limits count by. The socket is
 * never connected, so the results come from the header alone.
 */
import { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { expect, test } from 'vitest'
import { addressOf } from './address.ts'

test('an IPv6 network counts as one address, and a forged entry does not count', () => {
  const counted = (forwarded: string) => {
    const request = new IncomingMessage(new Socket())
    request.headers['x-forwarded-for'] = forwarded
    return addressOf(request)
  }
  expect(counted('forged, 192.0.2.7')).toBe('192.0.2.7')
  expect(counted('::ffff:192.0.2.7')).toBe('192.0.2.7')
  // Becomes `2001:db8:0:7`, the first four groups. `2001:db8::7` becomes `2001:db8:0:0`, another
  // network.
  const network = counted('2001:db8:0:7::1')
  for (const same of ['2001:DB8:0:7:ffff:ffff:ffff:ffff', '2001:db8::7:0:0:0:1', '2001:0db8:0000:0007::'])
    expect(counted(same)).toBe(network)
  for (const other of ['2001:db8:0:8::1', '2001:db8::7', '::1']) expect(counted(other)).not.toBe(network)
})
