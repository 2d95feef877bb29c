import { z } from 'zod'
import { Base, HostAddress, Id, Port, Ts } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { ConfigOverrides } from './host-config.ts'

export const AWS_REGION_RE = /^[a-z]{2}(-[a-z]+)+-\d{1,2}$/
const PROVIDER_REGION_RE = /^[a-z0-9]+(-[a-z0-9]+)*$/

/** Keeps a group in sync with the instances of a cloud provider. */
export const CloudSyncConfig = z
  .object({
    provider: z.enum(['aws-ec2', 'aws-lightsail', 'digitalocean', 'azure']),
    enabled: z.boolean(),
    regions: z.array(boundedText(64)).max(256).optional(),
    filter: boundedText(4096).optional(),
    refreshMinutes: z.int().min(1).max(1440).optional(),
    /** Only earlier versions write it, at each refresh. */
    lastRefreshAt: Ts.optional(),
  })
  .superRefine(({ provider, regions = [] }, context) => {
    const pattern = provider.startsWith('aws-') ? AWS_REGION_RE : PROVIDER_REGION_RE
    regions.forEach((region, index) => {
      if (!pattern.test(region))
        context.addIssue({ code: 'custom', message: 'Invalid region name', path: ['regions', index] })
    })
  })
export type CloudSyncConfig = z.infer<typeof CloudSyncConfig>

export const Group = Base.extend({
  type: z.literal('group'),
  name: boundedText(256).min(1),
  parentGroupId: Id.nullable(),
  config: ConfigOverrides,
  cloudSync: CloudSyncConfig.optional(),
})
export type Group = z.infer<typeof Group>

export const Host = Base.extend({
  type: z.literal('host'),
  label: boundedText(256).min(1),
  address: HostAddress,
  parentGroupId: Id.nullable(),
  tagIds: z.array(Id).max(64),
  notes: boundedText(10_000),
  config: ConfigOverrides,
  osId: boundedText(64).optional(),
  osVersion: boundedText(64).optional(),
  /** For a system that is not in the catalogue: a similar one, and its own name. */
  osLike: boundedText(64).optional(),
  osName: boundedText(64).optional(),
  osArch: boundedText(32).optional(),
  /** Chosen by the person. Overrides the detected system. */
  osOverride: boundedText(64).optional(),
  cloudRef: z.object({ provider: z.literal('aws'), instanceId: boundedText(256), region: boundedText(64) }).optional(),
})
export type Host = z.infer<typeof Host>

/** What a connection finds out about the host's system. */
export const DETECTED_FIELDS = ['osId', 'osVersion', 'osLike', 'osName', 'osArch'] as const satisfies (keyof Host)[]

export const KnownHostMarker = z.enum(['none', 'cert-authority', 'revoked'])
export type KnownHostMarker = z.infer<typeof KnownHostMarker>

export const KnownHost = Base.extend({
  type: z.literal('known_host'),
  /** As in an OpenSSH known_hosts file: names, [name]:port, addresses, a hashed name, or a list of these. */
  hostPattern: boundedText(65_536),
  port: Port,
  keyType: boundedText(256),
  publicKey: boundedText(65_536),
  fingerprintSha256: boundedText(256),
  marker: KnownHostMarker,
  /** What a revoked entry was before. */
  revokedFrom: KnownHostMarker.optional(),
  comment: boundedText(65_536).optional(),
})
export type KnownHost = z.infer<typeof KnownHost>

export const Tag = Base.extend({
  type: z.literal('tag'),
  name: boundedText(64, z.string().trim()).min(1),
  color: z
    .string()
    .regex(/^#[0-9a-fA-F]{6}$/)
    .optional(),
})
export type Tag = z.infer<typeof Tag>

/** Selects the hosts that have any, or all, of these tags at the time of use. */
export const TagRule = z.object({ tagIds: z.array(Id).min(1).max(64), match: z.enum(['any', 'all']) })
export type TagRule = z.infer<typeof TagRule>
