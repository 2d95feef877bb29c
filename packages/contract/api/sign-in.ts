import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { SSO_ORGANIZATION_RE } from '#core-model/files/names'
import { EpochMs } from './values.ts'

/** How a team is named by those who sign in through its identity provider. */
export const SamlOrganization = z.string().regex(SSO_ORGANIZATION_RE, 'lowercase letters, digits and dashes (2-48)')

/** "enforced": nobody signs in with a password alone. */
export const SsoMode = z.enum(['off', 'hybrid', 'enforced'])
export type SsoMode = z.infer<typeof SsoMode>

export const SsoConfigResponse = z.object({
  mode: SsoMode,
  issuer: z.string().nullable(),
  publicClientId: z.string().nullable(),
})
export type SsoConfigResponse = z.infer<typeof SsoConfigResponse>

export const PasskeyName = boundedText(64, z.string().trim()).min(1)

export const PasskeyView = z.object({
  id: z.string(),
  name: PasskeyName,
  createdAt: EpochMs,
  lastUsedAt: EpochMs.nullable(),
  /** Its provider carries it to other devices, and has done so. */
  synced: z.boolean(),
  backedUp: z.boolean(),
  addedHere: z.boolean(),
})
export type PasskeyView = z.infer<typeof PasskeyView>
