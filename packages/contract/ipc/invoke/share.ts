/*
 * Schemas for sharing a terminal session through an invite URL. Starting takes a session id and
 * returns a share id with the URL; joining takes that URL and returns a share id with a pane id.
 * Later requests about one share carry its id.
 */
import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { type InvokeTable, Nothing, SessionId, terminalSize } from '../conventions.ts'
import { ShareId, ShareStateView } from '../views/share.ts'

const OneShare = z.object({ shareId: ShareId })
/**
 * Granting control, admitting and denying concern one person, so they need the user besides the
 * share.
 */
const OneGuest = OneShare.extend({ userId: boundedText(128).min(1) })
/** The limit for a single paste. */
const Typed = boundedText(1024 * 1024)
/**
 * Writing and resizing can be declined in a normal answer, so callers must check this flag.
 */
const Accepted = z.object({ accepted: z.boolean() })

export const shareInvokes = {
  'share.start': {
    in: z.object({ sessionId: SessionId, expiresAt: z.number().optional(), readOnly: z.boolean().optional() }),
    out: OneShare.extend({ inviteUrl: z.string() }),
  },
  'share.stop': { in: OneShare, out: Nothing },
  'share.join': { in: z.object({ inviteUrl: boundedText(4096) }), out: OneShare.extend({ paneId: z.string() }) },
  'share.requestControl': { in: OneShare, out: Nothing },
  'share.grantControl': { in: OneGuest, out: Nothing },
  'share.releaseControl': { in: OneShare, out: Nothing },
  'share.admit': { in: OneGuest, out: Nothing },
  'share.deny': { in: OneGuest, out: Nothing },
  'share.write': { in: OneShare.extend({ data: Typed }), out: Accepted },
  'share.resize': { in: OneShare.extend(terminalSize), out: Accepted },
  'share.list': { in: Nothing, out: z.array(ShareStateView) },
} satisfies InvokeTable
