import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { FsEntryType } from '#core-model/files/fs-entry'
import { UInt } from '../conventions.ts'

/** A name that cannot lead out of the folder that it is joined to. */
const PlainName = boundedText(4096)
  .min(1)
  .refine((name) => name !== '.' && name !== '..' && !name.includes('/'), 'a name, not a path')

/** A file to be moved into the remote trash. */
export const TrashEntryView = z.object({ path: z.string().min(1), name: PlainName, type: FsEntryType, size: UInt })
export type TrashEntryView = z.infer<typeof TrashEntryView>

/** A file in the remote trash. Fields from its info file are null if that is missing. */
export const TrashItemView = z.object({
  /** The name of the item's own folder in the trash. */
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
  /** The URL of an image, audio or video file. */
  url: z.string().optional(),
  text: z.string().optional(),
  /** The reason why there is no preview. */
  reason: z.enum(['unsupported', 'mismatch', 'tooLarge', 'empty']).optional(),
  maxBytes: UInt.optional(),
})
export type PreviewInfo = z.infer<typeof PreviewInfo>
