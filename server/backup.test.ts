/*
 * Makes backups of a test server's data folder through the same command that an operator runs, and
 * checks them by what they are for: a server started on one has to accept an existing account, and
 * old ones are deleted only after a new one has succeeded.
 */
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Secret, TOTP } from 'otpauth'
import { expect, test } from 'vitest'
import { MINUTE_MS } from '#core-model/expiry'
import { createApiClient } from '#sync/client/api-client'
import { signUp, startAccountServer } from '../test/servers/account-server.ts'
import { turnOnTwoFactor } from '../test/servers/two-factor.ts'
import { temporaryFolder } from '../test/system/folder.ts'
import { carryOut } from './commands.ts'
import { startServer } from './server.ts'

test('a backup of the running server can take the place of its data, secrets included', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { secret } = await turnOnTwoFactor(server, ada)
  const folder = temporaryFolder()
  carryOut(server.config, ['backup', folder])

  // The folder holds a single backup, itself a folder, which serves as the data folder of a second
  // server.
  const restored = await startAccountServer({ data: join(folder, readdirSync(folder)[0]!) })
  // The backup includes the time step of the last accepted code. Moving the clock on makes the
  // next code belong to a later step.
  restored.advance(2 * MINUTE_MS)
  const totp = new TOTP({ secret: Secret.fromBase32(secret) }).generate({ timestamp: restored.now() })
  const { email, authKey, device, userId } = ada
  const signIn = createApiClient({ baseUrl: restored.url })['auth.login']({ body: { email, authKey, device, totp } })
  expect(await signIn).toMatchObject({ user: { id: userId } })
})

test('the newest backups are kept, also if the next one fails', async () => {
  const { config, data } = await startAccountServer()
  const folder = join(temporaryFolder(), 'new')
  const made = Array.from({ length: 16 }, () => carryOut(config, ['backup', folder]))
  const kept = readdirSync(folder)
  expect(kept).toHaveLength(14)
  // Of 16 backups the two oldest are gone, so the first one kept is the third one made.
  for (const [at, name] of kept.entries()) expect(made[at + 2]).toContain(name)

  // Copying the key is the first step of a backup. It fails here before any old backup is deleted,
  // and the unfinished folder is removed.
  rmSync(join(data, 'secret.key'))
  expect(() => carryOut(config, ['backup', folder])).toThrow('secret.key')
  expect(readdirSync(folder)).toEqual(kept)
  // With a new key, people with two-factor authentication could not sign in.
  await expect(startServer(config)).rejects.toThrow('secret.key is missing')
})
