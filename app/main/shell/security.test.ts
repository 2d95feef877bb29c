/*
 * Checks which page addresses count as the application's own, with and without a development
 * server, and on Windows.
 */
import { expect, test } from 'vitest'
import { isTrustedFrame } from './security.ts'

/**
 * The tests pass the path with a plain space, which becomes `%20` before the comparison.
 */
const ENTRY = 'file:///opt/my%20app/index.html'
const DEV = 'http://localhost:5173'

test.each([
  [true, `${ENTRY}?chrome=system`, true, undefined],
  [false, ENTRY, false, undefined],
  [false, 'file:///opt/my%20app/other.html', true, undefined],
  [false, 'file:///OPT/my%20app/index.html', true, undefined],
  [false, `${DEV}/opt/my%20app/index.html`, true, undefined],
  [true, `${DEV}/`, true, DEV],
  [false, 'http://localhost:5174/', true, DEV],
  [false, ENTRY, true, 'no address'],
  [false, 'no address', true, undefined],
])('isTrustedFrame is %s for %s (top: %s, server: %s)', (isTrusted, url, isTop, devServer) => {
  expect(isTrustedFrame({ url, isTop }, '/opt/my app/index.html', devServer, 'linux')).toBe(isTrusted)
})

test('on Windows, paths are compared without case and escapes', () => {
  // `%50` is `P`, so both sides become `/c:/programs/app/index.html`.
  const frame = { url: 'file:///c:/%50rograms/App/index.html', isTop: true }
  expect(isTrustedFrame(frame, 'C:\\programs\\app\\index.html', undefined, 'win32')).toBe(true)
})
