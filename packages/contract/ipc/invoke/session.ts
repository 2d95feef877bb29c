import { z } from 'zod'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { ConnectProgress } from '#core-model/connect/connect-progress'
import { SessionOpenRequest, SessionTarget } from '#core-model/connect/session-request'
import { TypingGoal, TypingProblem } from '#core-model/terminal/prompt'
import { TERMINAL_UPLOAD_MAX_FILES } from '#core-model/terminal/terminal-upload'
import { PaneSpec } from '#core-model/records/workspace'
import { Bytes, type InvokeTable, Nothing, ProgressId, SessionId, mirror, terminalSize } from '../conventions.ts'
import { ConnectLinkView } from '../views/network.ts'
import { CompletionResultView, ConnLogEntry } from '../views/sessions.ts'

const OneSession = z.object({ sessionId: SessionId })
const OneHost = z.object({ hostId: Id })
const OneAttempt = z.object({ id: ProgressId })
const TypedText = boundedText(4096)
/** `row` is the text before the cursor. The main process cannot read it in tmux. */
const TypingRequest = OneSession.extend({ row: z.string() })

/** Terminal sessions, and further requests of a terminal pane. */
export const sessionInvokes = {
  /** Where a typed address or command leads: to a saved host, if that is what it means. */
  'session.target': { in: ConnectLinkView, out: z.object({ target: SessionTarget, label: z.string().optional() }) },
  'session.open': { in: SessionOpenRequest, out: OneSession },
  'session.resize': { in: OneSession.extend(terminalSize), out: Nothing },
  /** The window has a terminal for a session that it did not open itself. Its shell begins only then. */
  'session.shown': { in: OneSession, out: Nothing },
  'session.close': { in: OneSession, out: Nothing },
  'session.reconnect': { in: OneSession, out: Nothing },
  /** The quick connection was saved as this host. Answers whether the host leads to the same machine and account. */
  'session.becomeHost': { in: OneSession.extend({ hostId: Id }), out: z.boolean() },
  'session.connectionLog': { in: OneSession, out: z.object({ entries: z.array(ConnLogEntry) }) },
  'session.connectProgress': {
    in: OneAttempt,
    out: z.object({ progress: ConnectProgress.nullable(), log: z.array(ConnLogEntry) }),
  },
  'session.cancelConnect': { in: OneAttempt, out: Nothing },

  /** Why nothing may be typed for the person now; null if there is an empty prompt of the session's machine. */
  'session.typingProblem': { in: TypingRequest, out: z.object({ problem: TypingProblem.nullable() }) },
  'session.type': {
    in: TypingRequest.extend({
      text: z.string(),
      run: z.boolean(),
      goal: TypingGoal,
      /** Several sessions get the beginning of a line, and in this one the person goes on with it. */
      sourceId: SessionId.optional(),
    }),
    out: z.object({
      problem: TypingProblem.nullable(),
      /** The first lines were run before the problem arose. */
      hasBegun: z.boolean(),
    }),
  },
  /** Whether the session's own machine asks for a password that is saved. */
  'session.savedPassword': { in: OneSession, out: z.object({ isWanted: z.boolean() }) },

  'session.probeAutocomplete': {
    in: OneSession,
    out: z.object({ enabled: z.boolean(), reason: z.string().optional() }),
  },
  'autocomplete.suggest': {
    in: OneSession.extend({
      line: TypedText,
      /** The folder that the terminal last reported. */
      cwd: TypedText.nullable(),
      ai: z.boolean(),
      /** Whether to wait for lookups on the host, instead of returning only what is already known. */
      wait: z.boolean(),
      /** The lines that were run since the last request. Null for a line that could not be read completely. */
      ran: z.array(TypedText.nullable()).max(64),
    }),
    out: CompletionResultView,
  },
  'workspace.restorePane': { in: OneSession.extend({ pane: PaneSpec }), out: z.object({ scheduled: z.boolean() }) },

  'terminal.shells': { in: Nothing, out: mirror('pty.shells').out },
  'terminal.upload': {
    in: OneSession.extend({
      uploadId: Id,
      files: z
        .array(
          z.union([
            z.strictObject({ path: boundedText(4096).min(1) }),
            z.strictObject({ name: boundedText(255).min(1), data: Bytes }),
          ]),
        )
        .min(1)
        .max(TERMINAL_UPLOAD_MAX_FILES),
    }),
    out: z.object({ uploadId: Id }),
  },
  'terminal.uploadCancel': { in: z.object({ uploadId: z.string().min(1) }), out: Nothing },

  'serial.list': { in: Nothing, out: mirror('serial.list').out },
  'telnet.warned': { in: OneHost, out: z.boolean() },
  'telnet.setWarned': { in: OneHost, out: Nothing },
} satisfies InvokeTable
