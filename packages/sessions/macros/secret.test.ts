/*
 * Looks up macro secrets among records saved in a personal and a team vault, and checks what is
 * found or why it is refused. The scope lists the ids of `own`, so the records in `others` exist
 * but are closed to the session. The expected refusals also pin the order of the checks: label,
 * then scope, then the content of the secret.
 */
import { expect, test } from 'vitest'
import { openPorts } from '../../../test/core/sessions.ts'
import { hostIn, identityIn, keyIn } from '../../../test/profile/records.ts'
import { lookupMacroSecret, type SecretKind } from './secret.ts'

test('a secret is found by its exact label, in one vault, and only if the session may use it', async () => {
  const { personal, team, save, deps } = await openPorts()
  // Three records share the label `admin`, but a lookup lists one kind, so they do not make each
  // other ambiguous.
  const own = [
    identityIn(personal, { label: 'admin', username: 'ops', password: 'one' }),
    identityIn(personal, { label: 'empty' }),
    identityIn(personal, { label: 'broken', password: 'one\x03' }),
    keyIn(personal, { label: 'admin', passphrase: 'two' }),
    hostIn(personal, { label: 'admin', config: { password: 'three' } }),
  ]
  const twice = ['same', 'same'].map((label) => identityIn(personal, { label, password: 'one' }))
  const others = [
    identityIn(personal, { label: 'stranger' }),
    identityIn(team, { label: 'team', password: 'one' }),
    ...twice,
  ]
  await save(...own, ...others)
  const ids = own.map(({ id }) => id)
  const scope = { hostIds: ids, identityIds: ids, keyIds: ids, accounts: new Map([[own[4]!.id, 'ada']]) }
  const look = (kind: SecretKind, name: string, within: typeof scope | null = scope) =>
    lookupMacroSecret(deps.entities, personal.id, kind, name, within)
  const unavailable = (reason: string) => ({ refusal: { code: 'secret-unavailable', reason } })
  const foreign = { refusal: { code: 'secret-not-for-this-session' } }

  expect(await look('identity', 'admin')).toEqual({ secret: 'one', account: 'ops' })
  expect(await look('key', 'admin')).toEqual({ secret: 'two', account: null })
  expect(await look('host', 'admin')).toEqual({ secret: 'three', account: 'ada' })
  expect(await look('identity', 'admin', null)).toEqual(foreign)
  expect(await look('identity', 'stranger')).toEqual(foreign)
  expect(await look('identity', 'Admin')).toEqual(unavailable('missing'))
  expect(await look('identity', 'team')).toEqual(unavailable('missing'))
  // Neither of the two is in the scope; the answer is still `ambiguous`, because duplicates are
  // counted before the scope is read.
  expect(await look('identity', 'same')).toEqual(unavailable('ambiguous'))
  expect(await look('identity', 'empty')).toEqual(unavailable('empty'))
  // Any control character gets this reason, here the `\x03` at the end of `one\x03`.
  expect(await look('identity', 'broken')).toEqual(unavailable('line-break'))
})
