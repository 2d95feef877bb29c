import { z } from 'zod'
import { boundedText } from './text/bounded-text.ts'
import { isValidHostAddress, normalizeHostAddress } from './hosts/host-address.ts'

export const Id = z.uuid()
export type Id = z.infer<typeof Id>

/** Milliseconds since the Unix epoch. */
export const Ts = z.int().min(0)
export type Ts = z.infer<typeof Ts>

export const Port = z.int().min(1).max(65535)

export const HostAddress = boundedText(253, z.string().trim())
  .min(1)
  .refine(isValidHostAddress, 'Invalid IPv4/IPv6/hostname')
  .transform(normalizeHostAddress)

export const EnvName = z.string().regex(/^[A-Za-z_][A-Za-z0-9_]{0,255}$/)

export const CHARSETS = [
  'UTF-8',
  'ISO-8859-1',
  'ISO-8859-2',
  'ISO-8859-5',
  'ISO-8859-7',
  'ISO-8859-9',
  'ISO-8859-15',
  'windows-1250',
  'windows-1251',
  'windows-1252',
  'CP850',
  'CP437',
  'KOI8-R',
  'Shift_JIS',
  'GBK',
  'Big5',
  'EUC-KR',
] as const
export const Charset = z.enum(CHARSETS)
export type Charset = z.infer<typeof Charset>

/** The values for the TERM variable. */
export const TermType = z.enum(['xterm-256color', 'xterm', 'vt100', 'linux'])
export type TermType = z.infer<typeof TermType>

export const ENTITY_TYPES = [
  'group',
  'host',
  'identity',
  'key',
  'certificate',
  'known_host',
  'snippet',
  'snippet_package',
  'port_forward_rule',
  'tag',
  'connection_history',
  'command_history',
  'workspace_template',
  'session_log',
  'synced_settings',
  'personal_credential',
  'ca_issued',
] as const
export const EntityType = z.enum(ENTITY_TYPES)
export type EntityType = z.infer<typeof EntityType>

/** The common fields of all vault records. Account sync sets `seq` and `updatedBy` when it pushes the record. */
export const Base = z.object({
  id: Id,
  vaultId: Id,
  createdAt: Ts,
  updatedAt: Ts,
  seq: z.int().min(0).optional(),
  updatedBy: Id.optional(),
})
export type Base = z.infer<typeof Base>
