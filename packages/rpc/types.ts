import { z } from 'zod'
import { Port } from '#core-model/base'
import { ProxySpec } from '#core-model/hosts/proxy'
import { AgentForwarding } from '#core-model/keys/agents'
import { KeyType } from '#core-model/keys/key-types'
import { isBase64 } from './base64.ts'

export const PROTOCOL_VERSION = 1

export const Text = z.string()
export const NonEmptyText = z.string().min(1)
export const B64 = z.custom<string>(isBase64, 'Invalid base64')
export const UInt = z.int().min(0)
export const Id = NonEmptyText
export const Mode = UInt
export const LogLevel = z.enum(['debug', 'info', 'warn', 'error'])
export const Capability = z.enum([
  'pty',
  'serial',
  'discovery',
  'telnet',
  'mosh',
  'sftp',
  'forward',
  'pqc',
  'agent',
  'fido2',
  'hwkey',
])
export const AuthMethod = z.enum(['publickey', 'keyboard-interactive', 'password'])
const ExitReason = z.enum(['exited', 'closed', 'connection-lost', 'error'])
export const KeyFormat = z.enum(['openssh', 'pkcs1', 'pkcs8', 'sec1', 'ppk2', 'ppk3'])
export const ConflictPolicy = z.enum(['ask', 'replace', 'skip', 'keepBoth'])
export const EnvMap = z.record(z.string(), z.string())
/** An object with arbitrary JSON values. */
export const OpenMap = z.record(z.string(), z.unknown())
export const Empty = z.strictObject({})
/** Included in every record with a terminal size. */
export const TermSize = { cols: z.int().min(1), rows: z.int().min(1) }

export const RpcErrorData = z.strictObject({
  code: z.int(),
  kind: NonEmptyText,
  message: Text,
  details: OpenMap.optional(),
})

/** What a copy had to leave out. Only the first files are named. */
export const LeftOut = z.strictObject({
  count: UInt,
  files: z.array(z.strictObject({ path: Text, error: RpcErrorData })),
})
export type LeftOut = z.infer<typeof LeftOut>

export const Endpoint = z.strictObject({ host: NonEmptyText, port: Port })

export const KeyMaterial = z.strictObject({
  keyRef: Text,
  /** As a forwarded agent lists it. */
  name: Text.optional(),
  /** The content of the key file; empty if the key is in a hardware key store, or only in an agent. */
  privateKey: Text,
  /** The line of the .pub file. An agent that holds the key is recognized by it. */
  publicKey: Text.optional(),
  passphrase: Text.optional(),
  /** In the order in which they are offered, before the key itself. */
  certificates: z.array(Text).optional(),
  hardwareKeyId: NonEmptyText.optional(),
  /** The key can be used for the login, but a forwarded agent never offers it. */
  noForward: z.boolean().optional(),
  /** Nobody has chosen it for this host. */
  isUsual: z.boolean().optional(),
})

export const AgentPath = z.string().min(1).max(4096)

export const AuthSpec = z.strictObject({
  username: Text,
  password: Text.optional(),
  keys: z.array(KeyMaterial).optional(),
  useSystemAgent: z.boolean().optional(),
  agentPath: AgentPath.optional(),
  /** Of the keys in the agent, only those that are among `keys` are offered. */
  identitiesOnly: z.boolean().optional(),
  allowPrompt: z.boolean(),
  methods: z.array(AuthMethod).optional(),
})

export const AlgorithmPrefs = z.strictObject({
  legacy: z.boolean().optional(),
  pqc: z.boolean().optional(),
  kex: z.array(Text).optional(),
  ciphers: z.array(Text).optional(),
  macs: z.array(Text).optional(),
  hostKeys: z.array(Text).optional(),
  /** The types of the host's known keys. Their algorithms are offered first. */
  knownKeyTypes: z.array(Text).optional(),
})

const KnockPort = z.strictObject({ port: Port, proto: z.enum(['tcp', 'udp']) })
export const Knock = z.strictObject({
  ports: z.array(KnockPort).min(1).max(16),
  delayMs: z.int().min(0).max(10_000).optional(),
})

export const HopSpec = z.strictObject({
  label: Text,
  endpoint: Endpoint,
  auth: AuthSpec,
  algorithms: AlgorithmPrefs.optional(),
  hostKeyAlias: Text.optional(),
  knock: Knock.optional(),
})

export const ConnectSpec = z.strictObject({
  /** Each hop is reached through the one before it; the last is the destination. */
  hops: z.array(HopSpec).min(1),
  proxy: ProxySpec.optional(),
  proxyCommand: z.string().min(1).max(4096).optional(),
  connectTimeoutMs: z.int().min(1).optional(),
  keepalive: z.strictObject({ intervalSec: UInt, countMax: UInt }).optional(),
  agentForward: z.strictObject({ mode: AgentForwarding, extraKeys: z.array(KeyMaterial).optional() }).optional(),
  verbose: z.boolean().optional(),
  clientVersion: Text.optional(),
})

export const ExitInfo = z.strictObject({
  exitCode: z.int().optional(),
  signal: Text.optional(),
  reason: ExitReason,
  error: RpcErrorData.optional(),
})

export const FsTarget = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('local') }),
  z.strictObject({ kind: z.literal('sftp'), sftpId: Id }),
])

export const KeyInfo = z.strictObject({
  keyType: KeyType,
  bits: UInt,
  comment: Text,
  publicKey: Text,
  fingerprintSha256: Text,
  encrypted: z.boolean(),
})

export const AgentKeyInfo = z.strictObject({ keyType: Text, fingerprint: Text, comment: Text })

export const HwKeyInfo = z.strictObject({
  id: Id,
  label: Text,
  provider: Text,
  publicKey: Text,
  fingerprintSha256: Text,
  userPresence: z.boolean(),
})

export const ForwardRule = z.strictObject({
  type: z.enum(['local', 'remote', 'dynamic']),
  bindAddress: Text,
  bindPort: Port,
  destHost: Text.optional(),
  destPort: Port.optional(),
})

export const DiscoveryDevice = z.strictObject({
  name: z.string().max(80),
  host: z.string().min(1).max(255),
  addresses: z.array(Text).max(8),
  port: Port,
  ssh: z.boolean(),
  sftp: z.boolean(),
  workstation: z.boolean(),
  model: z.string().max(80).optional(),
})

export type LogLevel = z.infer<typeof LogLevel>
export type Capability = z.infer<typeof Capability>
export type AuthMethod = z.infer<typeof AuthMethod>
export type ExitReason = z.infer<typeof ExitReason>
export type KeyFormat = z.infer<typeof KeyFormat>
export type ConflictPolicy = z.infer<typeof ConflictPolicy>
export type RpcErrorData = z.infer<typeof RpcErrorData>
export type Endpoint = z.infer<typeof Endpoint>
export type KeyMaterial = z.infer<typeof KeyMaterial>
export type AuthSpec = z.infer<typeof AuthSpec>
export type AlgorithmPrefs = z.infer<typeof AlgorithmPrefs>
export type KnockPort = z.infer<typeof KnockPort>
export type Knock = z.infer<typeof Knock>
export type HopSpec = z.infer<typeof HopSpec>
export type ConnectSpec = z.infer<typeof ConnectSpec>
export type ExitInfo = z.infer<typeof ExitInfo>
export type FsTarget = z.infer<typeof FsTarget>
export type KeyInfo = z.infer<typeof KeyInfo>
export type AgentKeyInfo = z.infer<typeof AgentKeyInfo>
export type HwKeyInfo = z.infer<typeof HwKeyInfo>
export type ForwardRule = z.infer<typeof ForwardRule>
export type DiscoveryDevice = z.infer<typeof DiscoveryDevice>
