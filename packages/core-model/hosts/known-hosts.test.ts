/*
 * Compares the matching of host fields with what the installed ssh-keygen finds in the same file,
 * then checks the verdicts on presented keys. The first part needs ssh-keygen on the path and a
 * temporary folder, which is removed at the end.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { globMatches } from '../text/glob.ts'
import type { KnownHost } from './hosts.ts'
import { hostPatternMatches, knownHostPatternFor, matchKnownHost } from './known-hosts.ts'

describe('hosts are matched like in ssh-keygen', () => {
  const folder = mkdtempSync(join(tmpdir(), 'known-hosts-'))
  const file = join(folder, 'known_hosts')
  const key = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIOMqqnkVzrm0SdG6UOoqKLsabgH5C9okWi0dh2l9GKJl'
  let patterns: string[]

  beforeAll(() => {
    const plain = ['web1', '[web1]:2222', '[web1]:22', 'WEB1,10.0.0.1', '*', 'web?', 'web*,!web-db', '!web1', '::1']
    const hashed = ['web1', '[web1]:2222', 'fe80::1', 'web-db']
    writeFileSync(file, hashed.map((name) => `${name} ${key}\n`).join(''))
    // Replaces the names in the file by salted hashes. The salts are random, so the fields are
    // read back from the file instead of being written out here.
    execFileSync('ssh-keygen', ['-q', '-H', '-f', file], { stdio: 'ignore' })
    const names = readFileSync(file, 'utf8').trim().split('\n')
    patterns = [...plain, ...names.map((line) => line.split(' ')[0]!)]
    // One pattern for each line, in the order of the array, so that line n of the file is
    // patterns[n - 1].
    writeFileSync(file, patterns.map((pattern) => `${pattern} ${key}\n`).join(''))
  })
  afterAll(() => rmSync(folder, { recursive: true }))

  test.each([
    ['web1', 22],
    ['Web1', 2222],
    ['web-db', 22],
    ['web12', 22],
    ['10.0.0.1', 22],
    ['fe80::1', 22],
    ['::1', 2222],
  ])('%s on port %i', (host, port) => {
    const { stdout } = spawnSync('ssh-keygen', ['-F', knownHostPatternFor(host.toLowerCase(), port), '-f', file], {
      encoding: 'utf8',
    })
    const found = Array.from(stdout.matchAll(/found: line (\d+)/g), ([, line]) => patterns[Number(line) - 1])
    // Without this, two empty lists would count as agreement.
    expect(found.length).toBeGreaterThan(0)
    expect(patterns.filter((pattern) => hostPatternMatches(pattern, host, port))).toEqual(found)
  })
})

// Both long lists exceed the 2048 characters allowed with wildcards. The one without "*" is still
// searched to its end, while the other is refused although its last name is the host. An exclusion
// wins even if a later pattern covers the host.
test.each([
  [' web* , !web-db ,,', 'web1', true],
  ['!web-db,web*', 'web-db', false],
  ['|2|AAAA|AAAA', 'web1', false],
  ['|1|!|AAAA', 'web1', false],
  ['|1|AAAA', 'web1', false],
  [`${'web2,'.repeat(5000)}web1`, 'web1', true],
  [`${'*web2,'.repeat(5000)}web1`, 'web1', false],
])('%.40j covers %s: %s', (pattern, host, isCovered) => expect(hostPatternMatches(pattern, host, 22)).toBe(isCovered))

test('a malicious pattern does not slow down matching', () => {
  // Calls globMatches directly, since hostPatternMatches returns early for a wildcard pattern of
  // this length. No "b" occurs in the text, so trying every way to place the stars would not end
  // in time.
  expect(globMatches(`${'*a'.repeat(5000)}*b`, 'a'.repeat(10_000))).toBe(false)
})

/**
 * The alias has no ">", so the entries are matched by address and port.
 */
const WEB1 = { host: 'web1', port: 22, alias: 'web1' }
/**
 * Keys are compared as text only, so short words will do for them.
 */
const entry = (publicKey: string, more: Partial<KnownHost> = {}): KnownHost => ({
  id: '0190a1b2-0000-7000-8000-000000000000',
  vaultId: '0190a1b2-0000-7000-8000-000000000001',
  createdAt: 0,
  updatedAt: 0,
  type: 'known_host',
  hostPattern: 'web1',
  port: 22,
  keyType: 'ssh-ed25519',
  publicKey,
  fingerprintSha256: '',
  marker: 'none',
  ...more,
})

// An authority is accepted before a changed key is reported, hence a match despite "old". The
// revoked " key=\n" equals "key" once spaces and padding are removed, and it counts although its
// entry names another host.
test.each<[string, string, KnownHost[]]>([
  ['the stored key', 'match', [entry('old'), entry('key')]],
  ['another key', 'mismatch', [entry('old')]],
  ['a key of another type', 'unknown', [entry('old', { keyType: 'ssh-rsa' })]],
  ['a key of another host', 'unknown', [entry('key', { hostPattern: 'web2' })]],
  ['its authority', 'match', [entry('old'), entry('ca', { marker: 'cert-authority' })]],
  ['an authority for another host', 'unknown', [entry('ca', { marker: 'cert-authority', hostPattern: 'web2' })]],
  ['a revoked key', 'revoked', [entry('key'), entry(' key=\n', { marker: 'revoked', hostPattern: 'web2' })]],
  ['a revoked authority', 'revoked', [entry('key'), entry('ca', { marker: 'revoked', hostPattern: 'web2' })]],
])('%s is a %s', (_, status, entries) => {
  const match = matchKnownHost(entries, WEB1, 'ssh-ed25519', 'key', { caPublicKey: 'ca' })
  expect(match).toMatchObject(status === 'unknown' ? { status } : { status, entry: expect.anything() })
})
