import { z } from 'zod'
import { Base, Id } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { TagRule } from '../hosts/hosts.ts'

export const MAX_SCRIPT_LENGTH = 65_536

/**
 * A command is typed and run, a note is only pasted, and a macro is a list of steps. Unknown kinds are invalid, so that
 * one of a newer version is never run as a command.
 */
export const SnippetKind = z.enum(['command', 'note', 'macro'])
export type SnippetKind = z.infer<typeof SnippetKind>

export const SnippetScript = boundedText(MAX_SCRIPT_LENGTH)

export const Snippet = Base.extend({
  type: z.literal('snippet'),
  name: boundedText(256).min(1),
  description: boundedText(2000),
  script: SnippetScript,
  packageId: Id.nullable(),
  targetHostIds: z.array(Id).max(200),
  targetTagRule: TagRule.optional(),
  /** If omitted, it is a command. */
  kind: SnippetKind.optional(),
})
export type Snippet = z.infer<typeof Snippet>

export const SnippetPackage = Base.extend({ type: z.literal('snippet_package'), name: boundedText(256).min(1) })
export type SnippetPackage = z.infer<typeof SnippetPackage>
