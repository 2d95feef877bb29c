import { expect, test } from 'vitest'
import { isPublicKeyLine, publicKeyBody } from './public-key-line.ts'

test.each([
  [' ssh-ed25519 AAAA+/= me@laptop\nmore', true],
  ['ecdsa-sha2-nistp384 AAAA', true],
  ['sk-ssh-ed25519@openssh.com AAAA', true],
  ['ssh-ed25519-cert-v01@openssh.com AAAA', false],
  ['-----BEGIN OPENSSH PRIVATE KEY-----', false],
  ['ssh-rsa', false],
  ['ssh-rsa AA_A', false],
])('%j is a public key line: %s', (text, isOne) => expect(isPublicKeyLine(text)).toBe(isOne))

test('lines that differ only in their comments have the same key', () => {
  expect(publicKeyBody(' ssh-rsa  AAAA me@laptop\n')).toBe(publicKeyBody('ssh-rsa AAAA'))
})
