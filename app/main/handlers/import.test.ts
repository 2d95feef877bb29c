import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '#core-model/ids'
import { containerForTest } from '../../../test/main/container.ts'
import { startHttpServer } from '../../../test/servers/http.ts'

test('the Tailscale client lists this computer first, or the reason why it cannot', async () => {
  const { invoke, dir } = await containerForTest({ platform: 'win32' })
  // PATH holds only the test's own directory, so a tailscale program installed on this computer
  // cannot be found. The first call runs before any script exists and therefore fails with
  // TAILSCALE_NOT_FOUND.
  vi.stubEnv('PATH', dir)
  onTestFinished(() => void vi.unstubAllEnvs())
  const list = (script?: string) => {
    if (script) writeFileSync(join(dir, 'tailscale'), `#!/bin/sh\n${script}`, { mode: 0o700 })
    return invoke('tailscale.devices', { source: 'cli' })
  }
  await expect(list()).rejects.toMatchObject({ code: 'TAILSCALE_NOT_FOUND' })
  // Only the first line that the program printed to stderr becomes the message; the pattern is
  // anchored at both ends to prove it.
  await expect(list('echo "not running\nat all" >&2; exit 1')).rejects.toThrow(/^not running$/)
  await expect(list('echo hello')).rejects.toThrow('tailscale status did not print JSON')
  await expect(list('echo []')).rejects.toThrow('Not Tailscale status output')

  const status = {
    Self: { HostName: 'me', DNSName: 'me.ts.net.', OS: 'macOS' },
    Peer: {
      1: { ID: 'n1', HostName: 'web', TailscaleIPs: ['fd7a::1', '100.64.0.1'], sshHostKeys: ['k'], Online: true },
      2: { HostName: 'Db', TailscaleIPs: ['fd7a::2'], Tags: ['tag:db', 5], OS: 'constructor' },
      3: { HostName: 'dns', TailscaleIPs: ['100.100.100.100'] },
      4: { HostName: 'nowhere' },
      5: null,
    },
  }
  // The script prints the status only when called with exactly "status --json". Db comes before
  // web although its key is higher, so the order is by name without regard to case.
  expect((await list(`[ "$*" = "status --json" ] && echo '${JSON.stringify(status)}'`)).devices).toMatchObject([
    { id: 'me', self: true, dnsName: 'me.ts.net', osId: 'darwin', online: null },
    { hostName: 'Db', self: false, ipv4: null, ipv6: 'fd7a::2', tags: ['tag:db'], osId: null },
    { id: 'n1', ipv4: '100.64.0.1', tailscaleSsh: true, online: true },
  ])
})

test('the APIs of Tailscale and Headscale list their machines, within limits', async () => {
  // The second device is external to the tailnet and must be left out.
  const devices = [
    { name: 'web.ts.net.', addresses: ['100.64.0.1'] },
    { hostname: 'guest', name: 'guest.other.net', isExternal: true },
  ]
  const machines = [
    { id: 7, nodeKey: 'k', name: 'db', ipAddresses: ['100.64.0.2'], validTags: ['b'], forcedTags: ['a'] },
  ]
  // The slash in the tailnet a/b has to arrive as %2F, or it would split the path. The huge body
  // is 8,388,609 bytes, one more than 8 MiB.
  const bodies = new Map([
    ['/api/v2/tailnet/a%2Fb/devices', JSON.stringify({ devices })],
    ['/api/v1/machine', JSON.stringify({ machines })],
    ['/huge/api/v1/node', ' '.repeat(8 * 2 ** 20 + 1)],
    ['/page/api/v1/node', '<html>'],
  ])
  const { origin, fetch } = await startHttpServer(({ url = '', headers }, response) => {
    // The test passes ' key ' with spaces, so this comparison also checks that the key is trimmed.
    if (headers.authorization !== 'Bearer key') response.writeHead(401)
    else if (url.startsWith('/moved')) response.writeHead(302, { location: '/api/v1/machine' })
    else response.writeHead(bodies.has(url) ? 200 : 404).write(bodies.get(url) ?? '')
    response.end()
  })
  const { invoke } = await containerForTest({ fetch })
  const list = (fields: object) =>
    invoke('tailscale.devices', { source: 'api', tailnet: 'a/b', apiKey: ' key ', ...fields })

  expect((await list({})).devices).toMatchObject([{ hostName: 'web', dnsName: 'web.ts.net' }])
  // The server has no /api/v1/node at its root and answers 404, so this list comes from the older
  // path /api/v1/machine. Forced and valid tags are joined.
  expect((await list({ controlUrl: origin })).devices).toMatchObject([{ id: 'k', hostName: 'db', tags: ['a', 'b'] }])
  // The /moved case redirects to a path that would answer properly, so its failure shows that
  // redirects are not followed.
  const failures: [object, string][] = [
    [{ apiKey: 'wrong' }, 'Tailscale did not accept the API key'],
    [{ tailnet: 'other' }, 'Tailscale knows no tailnet named other'],
    [{ tailnet: '' }, 'needs the tailnet name'],
    [{ controlUrl: 'http://10.0.0.5' }, 'not usable: not-https'],
    [{ controlUrl: `${origin}/none` }, 'answered HTTP 404'],
    [{ controlUrl: `${origin}/huge` }, 'answered with more than 8 MiB'],
    [{ controlUrl: `${origin}/page` }, 'did not answer with JSON'],
    [{ controlUrl: `${origin}/moved` }, 'could not be reached'],
  ]
  for (const [fields, message] of failures) await expect(list(fields)).rejects.toThrow(message)
})

test('an import that is cancelled ends at once, and saves nothing', async () => {
  const { invoke, dir } = await containerForTest()
  const path = join(dir, 'known_hosts')
  // Builds a well-formed ed25519 key blob: a length of 11, the type name, a length of 32, then
  // filler up to 4 + 11 + 4 + 32 = 51 bytes.
  writeFileSync(
    path,
    `web ssh-ed25519 ${Buffer.from('\0\0\0\x0bssh-ed25519\0\0\0\x20'.padEnd(51, 'k')).toString('base64')}\n`,
  )
  const cancelled = async (start: (importId: string) => Promise<unknown>) => {
    const importId = newId()
    // The expectation is attached before the cancel is sent, so that the rejection never goes
    // unhandled.
    const ended = expect(start(importId)).rejects.toMatchObject({ code: 'CANCELLED' })
    await invoke('import.cancel', { importId })
    await ended
  }
  await cancelled((importId) => invoke('import.preview', { importId, kind: 'ssh_config', content: 'Host web' }))
  await cancelled((importId) => invoke('knownHosts.importFile', { importId, path }))
  // Without an importId the same file is imported in full, and its single line counts as newly
  // created.
  expect((await invoke('knownHosts.importFile', { path })).created).toEqual({ known_host: 1 })
})
