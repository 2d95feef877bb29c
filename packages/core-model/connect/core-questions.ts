// What the core asks the application. A person gets to see it with the additions of prompts.ts.
import { z } from 'zod'
import { Port } from '../base.ts'
import { FsEntry } from '../files/fs-entry.ts'
import { CertInfo } from '../keys/key-types.ts'

const hop = z.int().min(0)

export const HostkeyVerifyParams = z.object({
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

export const LoginQuestion = z.object({
  connId: z.string(),
  hop,
  label: z.string(),
  kind: z.enum(['password', 'keyboard-interactive', 'security-key-pin']),
  username: z.string(),
  name: z.string(),
  instruction: z.string(),
  prompts: z.array(z.object({ prompt: z.string(), echo: z.boolean() })),
  /** The two new passwords that were typed before are not the same. */
  differ: z.boolean().optional(),
  /** The host has refused the password that was known. */
  savedRefused: z.boolean().optional(),
})

export const PassphraseQuestion = z.object({
  connId: z.string().optional(),
  keyRef: z.string(),
  hop: hop.optional(),
  attempt: z.int().min(1),
})

export const ConflictQuestion = z.object({
  xferId: z.string(),
  path: z.string(),
  existing: FsEntry,
  incoming: FsEntry,
})
export const ConflictAnswer = z.strictObject({
  action: z.enum(['replace', 'skip', 'keepBoth', 'cancel']),
  applyToAll: z.boolean(),
})

export const Cancel = z.strictObject({ cancel: z.literal(true) })
