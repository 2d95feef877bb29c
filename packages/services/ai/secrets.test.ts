/*
 * Opens a whole profile and checks that a host password, a private key and a cloud credential all
 * end up in one list.
 */
import { expect, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, keyIn } from '../../../test/profile/records.ts'
import { aiVaultSecrets } from './secrets.ts'

test('secrets that are stored separately from their records are included', async () => {
  const { app, personal, save, store, settings } = await openProfile()
  await settings.set({ 'sync.syncCredentials': false })
  const cloud = groupIn(personal, { cloudSync: { provider: 'aws-ec2', enabled: true } })
  await save(hostIn(personal, { config: { password: 'hunter2' } }), keyIn(personal), cloud)
  await store.secrets.set(`cloud:aws:${cloud.id}:secretAccessKey`, 'wJalr')
  // The order counts too: values held in records come first, those read from the secret store
  // last.
  expect(await aiVaultSecrets(app.entities)).toEqual(['hunter2', 'private half', 'wJalr'])
  await app.close()
})
