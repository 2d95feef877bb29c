/*
 * Checks `requireAi` on a profile with a personal and a team vault, changing settings and team
 * policy step by step. The order matters, since each expectation builds on the settings saved
 * before it.
 */
import { expect, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { requireAi } from './permission.ts'

test("a team's policy applies only to its own data", async () => {
  const { app, personal, team, save, setPolicy } = await openProfile()
  const [own, shared] = [hostIn(personal), hostIn(team)]
  await save(own, shared)
  const provider = { kind: 'openai', baseUrl: 'https://ai.example', model: 'm' } as const
  await expect(requireAi(app, [])).rejects.toMatchObject({ code: 'AI_DISABLED' })
  await app.settings.set({ aiEnabled: true })
  await expect(requireAi(app, [])).rejects.toMatchObject({ code: 'AI_NOT_CONFIGURED' })
  await app.settings.set({ 'ai.provider': provider })

  await setPolicy(team, { 'ai.mode': 'off' })
  // One host from the team's vault is enough for its policy to apply to the whole request. With
  // only the personal host, the same policy has no effect.
  await expect(requireAi(app, [own.id, shared.id])).rejects.toMatchObject({ code: 'AI_DISABLED' })
  expect(await requireAi(app, [own.id])).toEqual(provider)

  await setPolicy(team, { 'ai.mode': 'approved', 'ai.approvedProviders': ['https://other.example'] })
  await expect(requireAi(app, [shared.id])).rejects.toMatchObject({ code: 'AI_NOT_CONFIGURED' })
  await setPolicy(team, { 'ai.mode': 'approved', 'ai.approvedProviders': ['https://ai.example'] })
  expect(await requireAi(app, [shared.id])).toEqual(provider)
})
