import { z } from 'zod'

/** The name under which a device stores the edits that its user made to shared records, by record id. */
export const OWN_EDITS_META = 'teamHosts.ownWrites'

/** More edits between two connections to a host only mean that the person is asked about them. */
const MAX_SINCE = 32

/** Only the person's own edits lie between the versions `since` and this one. An empty text is the time before it. */
const OwnEdits = z.object({ version: z.string(), since: z.array(z.string()) })
type OwnEdits = z.infer<typeof OwnEdits>

/** Adds an edit. Those before it count only if nobody else has changed the record in between. */
export function withOwnEdit(known: unknown, before: string | undefined, version: string): OwnEdits {
  const { data: last } = OwnEdits.safeParse(known)
  const earlier = last?.version === before ? last?.since : undefined
  return { version, since: [before ?? '', ...(earlier ?? [])].slice(0, MAX_SINCE) }
}

/** Whether only the person has changed a record since an earlier version, or since it was created. */
export function isOwnWork(known: unknown, before: string | undefined, version: string | undefined): boolean {
  const { data: last } = OwnEdits.safeParse(known)
  return last !== undefined && last.version === version && last.since.includes(before ?? '')
}
