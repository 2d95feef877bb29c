/*
 * Checks when a login round counts as a Warpgate approval, and what is read from it.
 */
import { expect, test } from 'vitest'
import { warpgateApproval } from './warpgate.ts'

test('an approval is found with its address and security key', () => {
  const round = {
    name: 'Warpgate authentication',
    instruction: 'Open (https://gate.example/@warpgate#/login/1).',
    prompts: [{ prompt: 'Security key: f3-a9. Press Enter when done' }],
  }
  // The closing `).` is cut from the address, and the key stops before its period.
  expect(warpgateApproval(round)).toEqual({ url: 'https://gate.example/@warpgate#/login/1', securityKey: 'f3-a9' })
  expect(warpgateApproval({ instruction: 'WARPGATE: http://gate.example' })).toEqual({ url: 'http://gate.example' })
})

// In order: no mention of Warpgate, no address, an address without a host, nothing at all.
test.each([
  [{ instruction: 'Open https://gate.example/' }],
  [{ name: 'Warpgate', prompts: [{ prompt: 'Password:' }] }],
  [{ name: 'Warpgate', instruction: 'https://...' }],
  [{}],
])('%j asks for no approval', (round) => expect(warpgateApproval(round)).toBeNull())
