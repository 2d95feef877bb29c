import { z } from 'zod'
import { Id } from '#core-model/base'
import { type TmuxNameKind, tmuxNameProblem } from '#core-model/hosts/tmux'
import { SessionId } from '../conventions.ts'

/** Selects the tmux of a terminal's host, or of a saved host. */
export const TmuxPlace = z.union([z.strictObject({ sessionId: SessionId }), z.strictObject({ hostId: Id })])
export type TmuxPlace = z.infer<typeof TmuxPlace>

export const TmuxPane = z.object({
  id: z.string(),
  index: z.int(),
  title: z.string(),
  command: z.string(),
  active: z.boolean(),
})
export type TmuxPane = z.infer<typeof TmuxPane>

export const TmuxWindow = z.object({
  id: z.string(),
  index: z.int(),
  name: z.string(),
  active: z.boolean(),
  panes: z.array(TmuxPane),
})
export type TmuxWindow = z.infer<typeof TmuxWindow>

export const TmuxListing = z.object({
  installed: z.boolean(),
  sessions: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      windows: z.int(),
      /** The number of clients that are attached to it. */
      attached: z.int(),
      activity: z.number(),
      created: z.number(),
      /** The last lines of its output. */
      preview: z.array(z.string()),
      windowList: z.array(TmuxWindow),
    }),
  ),
})
export type TmuxListing = z.infer<typeof TmuxListing>

const tmuxName = (kind: TmuxNameKind) =>
  z.string().refine((name) => tmuxNameProblem(name, kind) === null, 'Not a tmux name')
const change = <Op extends string, Fields extends z.ZodRawShape>(op: Op, fields: Fields) =>
  z.object({ op: z.literal(op), ...fields })

/** The session in which a person saw what is to be changed. tmux gives its ids again after it has ended. */
export const TmuxOrigin = z.object({ id: z.string(), created: z.number() })
export type TmuxOrigin = z.infer<typeof TmuxOrigin>
const seen = { id: z.string(), session: TmuxOrigin }

export const TmuxChange = z.discriminatedUnion('op', [
  change('new-session', { name: tmuxName('session') }),
  change('rename-session', { ...seen, name: tmuxName('session') }),
  change('kill-session', seen),
  change('rename-window', { ...seen, name: tmuxName('window') }),
  change('kill-window', seen),
  change('split-pane', { ...seen, direction: z.enum(['horizontal', 'vertical']) }),
  change('rename-pane', { ...seen, name: tmuxName('pane') }),
  change('kill-pane', seen),
])
export type TmuxChange = z.infer<typeof TmuxChange>
