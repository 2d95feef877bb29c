import { z } from 'zod'
import { Id } from '../base.ts'
import { APPROVED_FIELDS } from '../records/record-fields.ts'
import {
  Cancel,
  ConflictAnswer,
  ConflictQuestion,
  HostkeyVerifyParams,
  LoginQuestion,
  PassphraseQuestion,
} from './core-questions.ts'

/** What a person approves of a shared host, in the order of display. */
export const TEAM_HOST_FIELDS = [...APPROVED_FIELDS, 'knownHosts', 'chainKnownHosts'] as const
export type TeamHostField = (typeof TEAM_HOST_FIELDS)[number]

/** The connection attempt that a question belongs to. It is shown there, and withdrawn when the attempt ends. */
const ProgressId = z.string().optional()
/** The job on many hosts that the connection attempt belongs to. The question can cancel it. */
const JobId = z.string().optional()
/** Whether the hop is a jump host. */
const jump = z.boolean().optional()

const HostkeyPrompt = HostkeyVerifyParams.extend({
  canReplace: z.boolean(),
  /** Other saved hosts have the address, too. The machine has presented the key of one of them, or an unknown one. */
  sameAddress: z.enum(['their-key', 'new-key']).optional(),
  jump,
  progressId: ProgressId,
  jobId: JobId,
})

const PromptPayloadSchemas = {
  'hostkey-new': HostkeyPrompt.extend({
    /** The host has a known key of another type, which it did not present. */
    knownKey: z.object({ keyType: z.string(), fingerprintSha256: z.string() }).optional(),
  }),
  'hostkey-changed': HostkeyPrompt.extend({ oldFingerprintSha256: z.string() }),
  auth: LoginQuestion.partial({ username: true }).extend({
    /** The application asks for the missing user name itself, before it connects. */
    asksForUsername: z.boolean().optional(),
    canSave: z.boolean(),
    jump,
    /** The password that was typed before was wrong. */
    isRetry: z.boolean().optional(),
    /** After a wrong password: the remaining attempts, including this one, as far as they are known. */
    attemptsLeft: z.int().min(1).optional(),
    /** Whether sudo asks for the password on the host, instead of the login. */
    sudo: z.boolean().optional(),
    canUseSaved: z.boolean().optional(),
    progressId: ProgressId,
    jobId: JobId,
  }),
  passphrase: PassphraseQuestion.extend({
    keyLabel: z.string().optional(),
    hopLabel: z.string().optional(),
    jump,
    /** An empty answer leaves the key out, and the login goes on. */
    canSkip: z.boolean().optional(),
    progressId: ProgressId,
    jobId: JobId,
  }),
  /** A file that is open in a local program may be gone from its host. */
  'xfer-conflict': ConflictQuestion.partial({ existing: true }).extend({
    /** Undefined for a file on this computer. */
    host: z.string().optional(),
    /** Somebody else has changed the file since the person opened or saved it in a local program. */
    changedOnHost: z.boolean().optional(),
  }),
  'save-credentials': z.object({ hostId: Id }),
  /** Tells of something that nobody has asked for, and offers to do something about it. */
  notice: z.object({
    title: z.string(),
    message: z.string(),
    detail: z.string(),
    confirmLabel: z.string(),
    cancelLabel: z.string(),
  }),
  'team-host-changed': z.object({
    hostId: Id,
    label: z.string(),
    vaultName: z.string().optional(),
    changedBy: z.string().nullable(),
    changedByName: z.string().nullable(),
    /** On another device of theirs, or with an import or a restore. */
    changedByYou: z.boolean().optional(),
    changedAt: z.number(),
    changes: z.array(z.object({ field: z.enum(TEAM_HOST_FIELDS), before: z.string(), after: z.string() })).min(1),
    /** The person's own login for the host would be sent to a place for which it was not saved. */
    ownLogin: z.boolean().optional(),
    jump,
  }),
}

const Accept = z.strictObject({ accept: z.boolean() })
const replace = z.boolean().optional()
/** The host is another machine than the others with its address, and each keeps its own key. */
const isOther = z.boolean().optional()

export const PromptResponseSchemas = {
  'hostkey-new': Accept.extend({ replace, isOther, once: z.boolean().optional() }),
  'hostkey-changed': Accept.extend({ replace, isOther }),
  auth: z.union([
    z.strictObject({
      answers: z.array(z.string()),
      save: z.boolean().optional(),
      useSaved: z.boolean().optional(),
    }),
    Cancel,
  ]),
  passphrase: z.union([z.strictObject({ passphrase: z.string(), remember: z.boolean().optional() }), Cancel]),
  'xfer-conflict': ConflictAnswer,
  'save-credentials': z.strictObject({ save: z.boolean() }),
  notice: Accept,
  'team-host-changed': Accept,
}

export const PROMPT_KINDS = [
  'hostkey-new',
  'hostkey-changed',
  'auth',
  'passphrase',
  'xfer-conflict',
  'save-credentials',
  'notice',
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
  request('notice'),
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
  respond('notice'),
  respond('team-host-changed'),
])
export type PromptRespondMessage = z.infer<typeof PromptRespondMessage>

function request<Kind extends PromptKind>(kind: Kind) {
  return z.object({ promptId: z.string(), kind: z.literal(kind), payload: PromptPayloadSchemas[kind] })
}

function respond<Kind extends PromptKind>(kind: Kind) {
  return z.object({ promptId: z.string(), kind: z.literal(kind), response: PromptResponseSchemas[kind] })
}
