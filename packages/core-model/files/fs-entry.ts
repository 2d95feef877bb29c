import { z } from 'zod'

const UInt = z.int().min(0)

export const FsEntryType = z.enum(['file', 'dir', 'symlink', 'other'])
export type FsEntryType = z.infer<typeof FsEntryType>

/** A file or folder, on this computer or on a host. */
export const FsEntry = z.object({
  name: z.string(),
  /** The raw name in base64 if it is not valid UTF-8; `name` is then an escaped form for display. */
  nameB64: z.string().optional(),
  path: z.string(),
  type: FsEntryType,
  size: UInt,
  /** Permission bits and file type bits. */
  mode: UInt,
  mtime: UInt,
  uid: UInt.optional(),
  gid: UInt.optional(),
  linkTarget: z.string().optional(),
  linkTargetType: z.enum(['file', 'dir', 'broken', 'loop']).optional(),
  hidden: z.boolean(),
})
export type FsEntry = z.infer<typeof FsEntry>
