import { expect, test } from 'vitest'
import { normalizeControlUrl } from './control-url.ts'

test.each([
  [' ', null],
  ['https://LOGIN.tailscale.com/x', null],
  ['https://head.example:443/', 'https://head.example'],
  ['https://head.example:8443/api//', 'https://head.example:8443/api'],
  ['http://localhost:8080', 'http://localhost:8080'],
  ['http://127.0.0.1/', 'http://127.0.0.1'],
  ['http://[::1]:80/a/', 'http://[::1]/a'],
])('%j is read from %s', (raw, url) => expect(normalizeControlUrl(raw)).toEqual({ ok: true, url }))

test.each([
  ['head.example', 'not-url'],
  ['ftp://head.example', 'not-url'],
  ['http://head.example', 'not-https'],
  ['http://127.0.0.1.example', 'not-https'],
  ['https://me:secret@head.example/?a', 'credentials'],
  ['https://head.example/?', 'query'],
])('%j is refused: %s', (raw, problem) => expect(normalizeControlUrl(raw)).toEqual({ ok: false, problem }))
