import { z } from 'zod'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { FLEET_HOSTS_MAX } from '#core-model/hosts/fleet'
import { TagRule } from '#core-model/hosts/hosts'
import { SnippetScript } from '#core-model/snippets/snippets'
import { type InvokeTable, Nothing, SessionId } from '../conventions.ts'
import { IpcErrorData } from '../envelope.ts'
import { FleetRunView, PullView, PushView, SnippetApproval } from '../views/fleet.ts'

const Path = boundedText(4096).min(1)
/**
 * The target hosts, either listed, or found by their tags when the action starts. The handler requires exactly one of
 * the two.
 */
const Hosts = z.object({ hostIds: z.array(Id).min(1).max(FLEET_HOSTS_MAX).optional(), tagRule: TagRule.optional() })
/** If no hosts are given, those that failed or were cancelled are tried again. */
const again = { hostIds: z.array(Id).min(1).optional() }
const OnePush = z.object({ pushId: z.string() })
const OnePull = z.object({ pullId: z.string() })
const OneRun = z.object({ runId: z.string() })
/** A snippet with the values of its variables. */
const FilledSnippet = z.object({
  snippetId: Id,
  /** The script as the person has seen it: the stored one may have changed since. */
  script: SnippetScript.optional(),
  values: z.record(z.string(), z.string()),
})

/** Files and commands for many hosts at once, and snippets in terminals. */
export const fleetInvokes = {
  'push.start': {
    in: Hosts.extend({ localPath: Path, remoteDir: Path, conflict: z.enum(['replace', 'skip']) }),
    out: PushView,
  },
  'push.retry': { in: OnePush.extend(again), out: PushView },
  'push.cancel': { in: OnePush, out: Nothing },
  'push.list': { in: Nothing, out: z.array(PushView) },

  'pull.start': {
    in: Hosts.extend({ remotePath: Path, capBytes: z.int().min(1).max(2_147_483_648), zipPath: Path }),
    out: PullView,
  },
  'pull.retry': { in: OnePull.extend(again), out: PullView },
  'pull.cancel': { in: OnePull, out: Nothing },
  'pull.forget': { in: OnePull, out: Nothing },

  /** The hosts with these tags that somebody else has added, and that this device has never connected to. */
  'fleet.newHosts': { in: TagRule, out: z.array(Id) },
  'fleet.run.start': { in: Hosts.extend(FilledSnippet.shape), out: FleetRunView },
  'fleet.run.rerun': { in: OneRun.extend(again), out: FleetRunView },
  'fleet.run.cancel': { in: OneRun, out: Nothing },
  /** Ends the command that runs on this host. The run's state says what became of it. */
  'fleet.run.stop': { in: OneRun.extend({ hostId: Id }), out: Nothing },
  'fleet.run.output': { in: OneRun.extend({ hostId: Id }), out: z.object({ text: z.string() }) },
  'fleet.run.forget': { in: OneRun, out: Nothing },

  /** Null if the text may run without being shown. */
  'snippets.approval': {
    in: z.object({ snippetId: Id, script: z.string() }),
    out: SnippetApproval.nullable(),
  },
  'snippets.approve': { in: z.object({ snippetId: Id, key: z.string() }), out: Nothing },
  'snippets.render': {
    in: FilledSnippet.extend({ hostId: Id.nullable().optional() }),
    out: z.object({ script: z.string() }),
  },
  'snippets.runOnHosts': {
    in: FilledSnippet.extend({ hostIds: z.array(Id).min(1).max(64) }),
    out: z.object({
      results: z.array(z.object({ hostId: Id, sessionId: SessionId.nullable(), error: IpcErrorData.optional() })),
    }),
  },
  /** Keeps a snippet from running in a terminal that was opened for it, if it is still waiting for the prompt. */
  'snippets.cancelRun': { in: z.object({ sessionId: SessionId }), out: Nothing },
  /** Types what waits for the first prompt of a terminal: the person sees that it is there. */
  'snippets.typeNow': { in: z.object({ sessionId: SessionId }), out: Nothing },
  'macro.start': { in: FilledSnippet.extend({ sessionId: SessionId }), out: OneRun },
  'macro.cancel': { in: OneRun, out: Nothing },
  /** For a macro that the lock has held. */
  'macro.continue': { in: OneRun, out: Nothing },
} satisfies InvokeTable
