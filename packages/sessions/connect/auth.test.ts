/*
 * Plays the keyboard-interactive login of a single hop through AuthBroker and checks which
 * password rememberedPassword gives back. Each row lists the prompt texts of successive rounds,
 * which share one scope, so a later round can replace or drop what an earlier one left pending.
 * The pending password reaches the broker's memory only through remember, as after an accepted
 * login.
 */
import { expect, test } from 'vitest'
import { openPorts } from '../../../test/core/sessions.ts'
import { AuthBroker, newAuthScope } from './auth.ts'
import { buildConnectSpec } from './spec.ts'
import { quickConnectContext } from './target.ts'

test.each([
  ['the last one that was typed', [['Password:'], ['Password:']], 'answer 2'],
  ['not the one-time code after it', [['Password:'], ['Verification code:']], 'answer 1'],
  ['none if a code was asked for in the same round', [['Password:', 'Code:']], undefined],
  ['none if it was changed', [['Password:'], ['New password:']], undefined],
])('the password that a login remembers is %s', async (_, rounds, remembered) => {
  const { deps, prompts } = await openPorts()
  const settings = deps.settings()
  const context = quickConnectContext({ username: 'me', address: 'web', port: 22 }, settings, 0)
  const target = { label: 'web', address: 'web', hostId: null, vaultId: null }
  const options = { passphrases: new Map(), sharedVault: false, policyFor: () => ({}) }
  const scope = newAuthScope(buildConnectSpec(context, settings, target, options, 0))
  const broker = new AuthBroker(deps)
  // Numbering the answers by question shows which round a remembered one came from: with
  // "Password:" and then "Verification code:", "answer 1" is the password.
  prompts.answers.auth = () => ({ answers: [`answer ${prompts.asked.length}`] })

  const round = { connId: 'conn', hop: 0, label: 'web', username: 'me', name: '', instruction: '' }
  // A round without prompts is not shown to anybody.
  for (const texts of [[], ...rounds]) {
    const asked = texts.map((prompt) => ({ prompt, echo: false }))
    await broker.authPrompt({ ...round, kind: 'keyboard-interactive', prompts: asked }, scope)
  }
  broker.remember(scope, 0)
  expect(broker.rememberedPassword(scope.built!, 0)).toBe(remembered)
})
