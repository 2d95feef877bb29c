import { expect, test } from 'vitest'
import { validateServerUrl } from './server-url.ts'

test.each([
  ['https://sync.example.org', undefined],
  [' http://localhost:3000 ', undefined],
  ['http://[::1]:3000', undefined],
  ['http://team.localhost', undefined],
  [' ', 'forms:errors.serverUrlRequired'],
  ['sync.example.org', 'forms:errors.serverUrlInvalid'],
  ['https://me:secret@sync.example.org', 'forms:errors.serverUrlInvalid'],
  ['ftp://localhost', 'forms:errors.serverUrlInvalid'],
  ['http://192.168.1.5', 'forms:errors.serverUrlInsecure'],
  ['http://127.0.0.1.example.org', 'forms:errors.serverUrlInsecure'],
])('an account server at "%s": %s', (url, problem) => {
  expect(validateServerUrl(url)).toBe(problem)
})
