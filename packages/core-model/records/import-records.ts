import { z } from 'zod'
import { EntityType, Id } from '../base.ts'
import { ForwardKind } from './forwards.ts'
import { ConfigOverrides } from '../hosts/host-config.ts'
import { KnownHostMarker } from '../hosts/hosts.ts'
import { FileExtra } from './file-extras.ts'

export const ImportKind = z.enum(['ssh_config', 'known_hosts', 'csv', 'putty_reg', 'mobaxterm', 'securecrt', 'json'])
export type ImportKind = z.infer<typeof ImportKind>

/** The columns of every CSV file that is exported. For another one, a person can say which columns hold these. */
export const CSV_COLUMNS = [
  'label',
  'address',
  'protocol',
  'port',
  'username',
  'password',
  'group',
  'tags',
  'vault',
] as const

/** Identifies an item within a draft. The items of a draft refer to each other only by these. */
export const DraftRef = z.string().min(1)
export type DraftRef = z.infer<typeof DraftRef>

/** Stands in a list of jump hosts for a way that cannot be imported. The draft has a warning about it. */
export const LOST_HOP: DraftRef = 'lost'

export const ImportWarning = z.object({
  file: z.string().optional(),
  line: z.int().optional(),
  /** The directive or column that the warning is about. */
  directive: z.string().optional(),
  message: z.string(),
  /** Selects the text in the person's language. The details are the values for it. */
  code: z.string(),
  details: z.unknown().optional(),
})
export type ImportWarning = z.infer<typeof ImportWarning>

const Count = z.int().min(0)

/** The result of parsing an import. The limits of stored records do not apply yet. */
export const ImportDraft = z.object({
  source: ImportKind,
  groups: z.array(
    z.object({ draftId: DraftRef, parentDraftId: DraftRef.nullable(), name: z.string(), config: ConfigOverrides }),
  ),
  hosts: z.array(
    z.object({
      draftId: DraftRef,
      parentDraftId: DraftRef.nullable(),
      label: z.string(),
      address: z.string(),
      notes: z.string(),
      config: ConfigOverrides,
      tagNames: z.array(z.string()),
      /** Jump hosts, in the order in which they are dialled. */
      chainDraftIds: z.array(DraftRef),
      /** Only other hosts name it, as their jump host. It may be a saved one. */
      isOnlyHop: z.boolean().optional(),
      keyDraftId: DraftRef.optional(),
      identityDraftId: DraftRef.optional(),
    }),
  ),
  identities: z.array(
    z.object({
      draftId: DraftRef,
      label: z.string(),
      username: z.string(),
      password: z.string().nullable(),
      keyDraftId: DraftRef.optional(),
    }),
  ),
  keysToParse: z.array(
    z.object({
      draftId: DraftRef,
      path: z.string(),
      content: z.string(),
      /** The text of the ".pub" file beside it: old key files hide it behind their passphrase. */
      publicKey: z.string().optional(),
      certificates: z.array(z.string()).optional(),
    }),
  ),
  rules: z.array(
    z.object({
      hostDraftId: DraftRef,
      label: z.string(),
      kind: ForwardKind,
      bindAddress: z.string(),
      bindPort: z.int(),
      destHost: z.string().optional(),
      destPort: z.int().optional(),
    }),
  ),
  knownHosts: z.array(
    z.object({
      hostPattern: z.string(),
      port: z.int(),
      keyType: z.string(),
      publicKey: z.string(),
      marker: KnownHostMarker,
      comment: z.string().optional(),
    }),
  ),
  warnings: z.array(ImportWarning),
  stats: z.object({ hosts: Count, groups: Count, rules: Count, skipped: Count }),
})
export type ImportDraft = z.infer<typeof ImportDraft>

export const ImportPreview = z.object({
  previewId: z.string(),
  draft: ImportDraft,
  /** The hosts that are already saved: at most one in each vault. */
  conflicts: z.array(
    z.object({
      draftId: DraftRef,
      existingId: Id,
      vaultId: Id,
      /** The names of the groups that the existing host is in, from the outermost one. */
      groups: z.array(z.string()),
      /** It lies in another group than the file says, so it may be another customer's. */
      isElsewhere: z.boolean().optional(),
      /** It is the person's own all the same, as far as can be seen. */
      isMoved: z.boolean().optional(),
      /** The existing host mirrors the person's ssh_config file, which an import must not rewrite. */
      isLinked: z.boolean().optional(),
    }),
  ),
  extras: z.array(FileExtra),
  /** Files outside the usual folders that the import refers to. They are read only if the person allows it. */
  outsideFiles: z.array(z.string()).optional(),
})
export type ImportPreview = z.infer<typeof ImportPreview>

export const ConflictChoice = z.enum(['skip', 'replace', 'duplicate'])
export type ConflictChoice = z.infer<typeof ConflictChoice>

export const ImportChoices = z.object({
  /** Conflicts without a choice are skipped, or duplicated if the saved host may be another customer's. */
  perConflict: z.record(DraftRef, ConflictChoice),
  targetVaultId: Id,
  targetGroupId: Id.nullable().optional(),
  /** Key files without a choice are imported only into a vault that nobody else can read. */
  keys: z.record(DraftRef, z.boolean()).optional(),
  /** The ids of the extras that the person allows. */
  extras: z.array(z.string()).optional(),
})
export type ImportChoices = z.infer<typeof ImportChoices>

export const ImportReport = z.object({
  created: z.partialRecord(EntityType, Count),
  updated: Count,
  skipped: Count,
  warnings: z.array(ImportWarning),
})
export type ImportReport = z.infer<typeof ImportReport>
