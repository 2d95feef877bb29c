/*
 * Checks that a change of provider kind respects a custom address, and which typed addresses count
 * as listen addresses or as unencrypted.
 */
import { expect, test } from 'vitest'
import { aiBaseUrlIsListenAddress, aiBaseUrlUnencrypted, newAiProvider, withAiKind } from './ai-provider.ts'

test('changing the kind replaces a default address and keeps a custom one', () => {
  expect(withAiKind(newAiProvider(), 'openai')).toEqual(newAiProvider('openai'))
  expect(withAiKind({ ...newAiProvider(), baseUrl: 'https://ai.test' }, 'server').baseUrl).toBe('https://ai.test')
})

// Each row holds the address, then the two expected answers. The same private host changes its
// answer with https, and plain http to localhost raises no warning.
test.each([
  ['0.0.0.0:8080', true, false],
  ['http://[0:0:0:0:0:0:0:0]', true, false],
  ['192.168.1.20:8080', false, true],
  ['https://192.168.1.20', false, false],
  ['http://localhost:8080', false, false],
  ['', false, false],
])('the address "%s" gets the right warnings', (address, listens, isUnencrypted) => {
  expect([aiBaseUrlIsListenAddress(address), aiBaseUrlUnencrypted(address)]).toEqual([listens, isUnencrypted])
})
