import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { FsEntryType } from '#rpc/types'
import { UInt } from '../conventions.ts'

/** A name that joined to a folder stays in that folder. */
const PlainName = boundedText(4096)
  .min(1)
  .refine((name) => name !== '.' && name !== '..' && !name.includes('/'), 'a name, not a path')

/** A file on its way into the remote trash. */
export const TrashEntryView = z.object({ path: z.string().min(1), name: PlainName, type: FsEntryType, size: UInt })
export type TrashEntryView = z.infer<typeof TrashEntryView>

/** A file in the remote trash. What its note should tell is null when the note is lost. */
export const TrashItemView = z.object({
  /** The item's own folder in the trash. */
  id: PlainName,
  name: PlainName,
  originalPath: z.string().min(1).nullable(),
  type: FsEntryType,
  size: UInt,
  deletedAt: UInt.nullable(),
})
export type TrashItemView = z.infer<typeof TrashItemView>

export const PreviewInfo = z.object({
  previewId: z.string(),
  name: z.string(),
  size: UInt,
  mtime: z.number(),
  kind: z.enum(['image', 'audio', 'video', 'text', 'none']),
  mime: z.string().optional(),
  /** Where a picture, a sound or a film is read from. */
  url: z.string().optional(),
  text: z.string().optional(),
  /** Why there is nothing to show. */
  reason: z.enum(['unsupported', 'mismatch', 'tooLarge', 'empty']).optional(),
  maxBytes: UInt.optional(),
})
export type PreviewInfo = z.infer<typeof PreviewInfo>
