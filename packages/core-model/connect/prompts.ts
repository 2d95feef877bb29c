import { z } from 'zod'
import { Id, Port } from '../base.ts'

const CertInfo = z.object({
  certType: z.enum(['user', 'host']),
  keyId: z.string(),
  /** An unsigned 64-bit integer in decimal. */
  serial: z.string(),
  principals: z.array(z.string()),
  validAfter: z.number(),
  /** 0 means no expiry. */
  validBefore: z.number(),
  caFingerprintSha256: z.string(),
  publicKeyFingerprintSha256: z.string(),
  criticalOptions: z.record(z.string(), z.string()),
  extensions: z.array(z.string()),
  expired: z.boolean(),
})
export type CertInfo = z.infer<typeof CertInfo>

export const FsEntry = z.object({
  name: z.string(),
  /** The raw name if it is not valid UTF-8; `name` is then an escaped form for display. */
  nameB64: z.string().optional(),
  path: z.string(),
  type: z.enum(['file', 'dir', 'symlink', 'other']),
  size: z.number(),
  mode: z.number(),
  mtime: z.number(),
  uid: z.number().optional(),
  gid: z.number().optional(),
  linkTarget: z.string().optional(),
  linkTargetType: z.enum(['file', 'dir', 'broken', 'loop']).optional(),
  hidden: z.boolean(),
})
export type FsEntry = z.infer<typeof FsEntry>

const hop = z.int().min(0)

const HostkeyVerifyParams = z.object({
  connId: z.string(),
  hop,
  label: z.string(),
  host: z.string(),
  port: Port,
  /** The name under which the host key is looked up and stored. */
  alias: z.string(),
  keyType: z.string(),
  publicKey: z.string(),
  fingerprintSha256: z.string(),
  fingerprintMd5: z.string(),
  cert: CertInfo.optional(),
})
export type HostkeyVerifyParams = z.infer<typeof HostkeyVerifyParams>

/** The fields of a shared host that a person approves, in the order of display. */
export const TEAM_HOST_FIELDS = [
  'address',
  'port',
  'proxy',
  'chain',
  'agentForwarding',
  'credentialsFromPersonal',
  'username',
  'startupCommand',
  'startupSnippet',
  'env',
  'recordSessions',
  'recordInput',
  'legacyAlgorithms',
  'pqc',
  'moshServerCommand',
  'telnetPort',
  'identityId',
  'keyId',
  'moshEnabled',
  'moshPortRange',
  'tmuxAttach',
  'tmuxSession',
  'shellIntegration',
  'autocompleteHostLookup',
  'metricsStrip',
  'sessionLogging',
  'wake',
  'wakeBeforeConnect',
  'knock',
  'knownHosts',
  'chainKnownHosts',
] as const
export type TeamHostField = (typeof TEAM_HOST_FIELDS)[number]

/** The connection attempt that a question belongs to. It is shown there, and withdrawn when the attempt ends. */
const ProgressId = z.string().optional()
/** Whether the hop is a jump host. */
const jump = z.boolean().optional()

const HostkeyQuestion = HostkeyVerifyParams.extend({ canReplace: z.boolean(), jump, progressId: ProgressId })

const PromptPayloadSchemas = {
  'hostkey-new': HostkeyQuestion.extend({
    /** The host has a known key of another type, which it did not present. */
    knownKey: z.object({ keyType: z.string(), fingerprintSha256: z.string() }).optional(),
  }),
  'hostkey-changed': HostkeyQuestion.extend({ oldFingerprintSha256: z.string() }),
  auth: z.object({
    connId: z.string(),
    hop,
    label: z.string(),
    kind: z.enum(['password', 'keyboard-interactive', 'security-key-pin']),
    username: z.string(),
    name: z.string(),
    instruction: z.string(),
    prompts: z.array(z.object({ prompt: z.string(), echo: z.boolean() })),
    canSave: z.boolean(),
    jump,
    /** After a wrong password: the remaining attempts, including this one. */
    attemptsLeft: z.int().min(1).optional(),
    /** Whether sudo asks for the password on the host, instead of the login. */
    sudo: z.boolean().optional(),
    canUseSaved: z.boolean().optional(),
    progressId: ProgressId,
  }),
  passphrase: z.object({
    connId: z.string().optional(),
    keyRef: z.string(),
    hop: hop.optional(),
    attempt: z.int().min(1),
    keyLabel: z.string().optional(),
    hopLabel: z.string().optional(),
    jump,
    progressId: ProgressId,
  }),
  'xfer-conflict': z.object({ xferId: z.string(), path: z.string(), existing: FsEntry, incoming: FsEntry }),
  'save-credentials': z.object({ hostId: Id }),
  'broadcast-confirm': z.object({ sessionIds: z.array(z.string()).min(1) }),
  'team-host-changed': z.object({
    hostId: Id,
    label: z.string(),
    vaultName: z.string().optional(),
    changedBy: z.string().nullable(),
    changedByName: z.string().nullable(),
    changedAt: z.number(),
    changes: z.array(z.object({ field: z.enum(TEAM_HOST_FIELDS), before: z.string(), after: z.string() })).min(1),
    jump,
  }),
}

const Cancel = z.strictObject({ cancel: z.literal(true) })
const Accept = z.strictObject({ accept: z.boolean() })
const replace = z.boolean().optional()

export const PromptResponseSchemas = {
  'hostkey-new': Accept.extend({ replace, once: z.boolean().optional() }),
  'hostkey-changed': Accept.extend({ replace }),
  auth: z.union([
    z.strictObject({
      answers: z.array(z.string()),
      save: z.boolean().optional(),
      useSaved: z.boolean().optional(),
    }),
    Cancel,
  ]),
  passphrase: z.union([z.strictObject({ passphrase: z.string(), remember: z.boolean().optional() }), Cancel]),
  'xfer-conflict': z.strictObject({
    action: z.enum(['replace', 'skip', 'keepBoth', 'cancel']),
    applyToAll: z.boolean(),
  }),
  'save-credentials': z.strictObject({ save: z.boolean() }),
  'broadcast-confirm': z.strictObject({ confirm: z.boolean() }),
  'team-host-changed': Accept,
}

export const PROMPT_KINDS = [
  'hostkey-new',
  'hostkey-changed',
  'auth',
  'passphrase',
  'xfer-conflict',
  'save-credentials',
  'broadcast-confirm',
  'team-host-changed',
] as const
export type PromptKind = (typeof PROMPT_KINDS)[number]
export type PromptPayload<Kind extends PromptKind> = z.infer<(typeof PromptPayloadSchemas)[Kind]>
export type PromptResponse<Kind extends PromptKind> = z.infer<(typeof PromptResponseSchemas)[Kind]>

export const PromptRequestMessage = z.discriminatedUnion('kind', [
  request('hostkey-new'),
  request('hostkey-changed'),
  request('auth'),
  request('passphrase'),
  request('xfer-conflict'),
  request('save-credentials'),
  request('broadcast-confirm'),
  request('team-host-changed'),
])
export type PromptRequestMessage = z.infer<typeof PromptRequestMessage>

export const PromptRespondMessage = z.discriminatedUnion('kind', [
  respond('hostkey-new'),
  respond('hostkey-changed'),
  respond('auth'),
  respond('passphrase'),
  respond('xfer-conflict'),
  respond('save-credentials'),
  respond('broadcast-confirm'),
  respond('team-host-changed'),
])
export type PromptRespondMessage = z.infer<typeof PromptRespondMessage>

function request<Kind extends PromptKind>(kind: Kind) {
  return z.object({ promptId: z.string(), kind: z.literal(kind), payload: PromptPayloadSchemas[kind] })
}

function respond<Kind extends PromptKind>(kind: Kind) {
  return z.object({ promptId: z.string(), kind: z.literal(kind), response: PromptResponseSchemas[kind] })
}
