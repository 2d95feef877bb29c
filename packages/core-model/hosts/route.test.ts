/*
 * Checks that the short text for a host in a list names the same user, address and port as the
 * full resolution. One test compares the two over a generated library, the other goes through the
 * choice between telnet and SSH.
 */
import { expect, test } from 'vitest'
import { contextOf, makeLibrary } from '../../../test/profile/library.ts'
import { hostResolver, placeResolver } from './resolve-host.ts'
import { placeOf, placeText } from './route.ts'

const library = makeLibrary(400)
const context = contextOf(library)

test('a list says where each host leads exactly as the connection resolves it', () => {
  const [place, connection] = [placeResolver(context), hostResolver(context)]
  const listed = library.hosts.map((host) => placeText(placeOf(host, place(host))))
  // Builds the expected text by hand from the full resolution, so that an error in `placeText`
  // cannot hide on both sides.
  const connected = library.hosts.map((host) => {
    const { effectiveUsername, sshPort } = connection(host)
    const port = sshPort.value === 22 ? '' : `:${sshPort.value}`
    return `${effectiveUsername.value ? `${effectiveUsername.value}@` : ''}${host.address}${port}`
  })
  expect(listed).toEqual(connected)
})

test.each([
  [{ telnetPort: 2023 }, undefined, 'fe80::1', '[fe80::1]:2023'],
  [{ telnetPort: 23 }, undefined, 'switch', 'switch'],
  // It has been reached over SSH, or is to be.
  [{ telnetPort: 2023 }, 'debian', 'switch', 'switch'],
  [{ telnetPort: 2023, moshEnabled: true }, undefined, 'switch', 'switch'],
  [{ telnetPort: 2023, sshPort: 2222, username: 'root' }, undefined, 'switch', 'root@switch:2222'],
])('a host with %j and the system %s leads from %s to %s', (config, osId, address, text) => {
  // Without a parent group, only `config` can set a port, which gives a telnet port the source
  // "host" that `isTelnetHost` requires.
  const host = { ...library.hosts[0]!, parentGroupId: null, config, osId, address }
  expect(placeText(placeOf(host, placeResolver(context)(host)))).toBe(text)
})
