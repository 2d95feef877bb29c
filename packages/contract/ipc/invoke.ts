/*
 * Merges the request tables of all groups into one record, from which a channel's `in` and `out`
 * schemas are looked up at runtime, and derives the static types of each request from the same
 * tables. The `Record` annotation makes the compiler reject a channel that no table covers. A new
 * table has to be added twice, to the spread and to the intersection type. Channel names must not
 * repeat across tables: the later spread would silently replace the earlier entry, while the
 * intersection would still combine both types.
 */
import type { z } from 'zod'
import type { InvokeChannel } from './channels.ts'
import type { InvokeEntry } from './conventions.ts'
import { accountInvokes } from './invoke/account.ts'
import { appStateInvokes } from './invoke/app-state.ts'
import { cliInvokes } from './invoke/cli.ts'
import { cloudInvokes } from './invoke/cloud.ts'
import { dataInvokes } from './invoke/data.ts'
import { diagnosticsInvokes } from './invoke/diagnostics.ts'
import { entityInvokes } from './invoke/entities.ts'
import { fileInvokes } from './invoke/files.ts'
import { fleetInvokes } from './invoke/fleet.ts'
import { folderSyncInvokes } from './invoke/folder-sync.ts'
import { forwardInvokes } from './invoke/forwards.ts'
import { keyInvokes } from './invoke/keys.ts'
import { notificationInvokes } from './invoke/notifications.ts'
import { passkeyInvokes } from './invoke/passkeys.ts'
import { probeInvokes } from './invoke/probes.ts'
import { profileInvokes } from './invoke/profiles.ts'
import { recordingInvokes } from './invoke/recordings.ts'
import { sessionInvokes } from './invoke/session.ts'
import { shareInvokes } from './invoke/share.ts'
import { shellInvokes } from './invoke/shell.ts'
import { ssoInvokes } from './invoke/sso.ts'
import { stepCaInvokes } from './invoke/stepca.ts'
import { syncLockAiInvokes } from './invoke/sync-lock-ai.ts'
import { teamInvokes } from './invoke/teams.ts'
import { updaterInvokes } from './invoke/updater.ts'

/** The schemas of every request: the handler's input, and the result that may be sent to a window. */
export const invokeContract: Readonly<Record<InvokeChannel, InvokeEntry>> = {
  ...accountInvokes,
  ...appStateInvokes,
  ...cliInvokes,
  ...cloudInvokes,
  ...dataInvokes,
  ...diagnosticsInvokes,
  ...entityInvokes,
  ...fileInvokes,
  ...fleetInvokes,
  ...folderSyncInvokes,
  ...forwardInvokes,
  ...keyInvokes,
  ...notificationInvokes,
  ...passkeyInvokes,
  ...probeInvokes,
  ...profileInvokes,
  ...recordingInvokes,
  ...sessionInvokes,
  ...shareInvokes,
  ...shellInvokes,
  ...ssoInvokes,
  ...stepCaInvokes,
  ...syncLockAiInvokes,
  ...teamInvokes,
  ...updaterInvokes,
}

/** An intersection type, so that the compiler can find the types of a request without checking all others. */
type InvokeContract = typeof accountInvokes &
  typeof appStateInvokes &
  typeof cliInvokes &
  typeof cloudInvokes &
  typeof dataInvokes &
  typeof diagnosticsInvokes &
  typeof entityInvokes &
  typeof fileInvokes &
  typeof fleetInvokes &
  typeof folderSyncInvokes &
  typeof forwardInvokes &
  typeof keyInvokes &
  typeof notificationInvokes &
  typeof passkeyInvokes &
  typeof probeInvokes &
  typeof profileInvokes &
  typeof recordingInvokes &
  typeof sessionInvokes &
  typeof shareInvokes &
  typeof shellInvokes &
  typeof ssoInvokes &
  typeof stepCaInvokes &
  typeof syncLockAiInvokes &
  typeof teamInvokes &
  typeof updaterInvokes

/**
 * In this order: what a window sends, what the handler receives, what the handler returns, and what the window
 * receives.
 */
export type InvokePayload<C extends InvokeChannel> = z.input<InvokeContract[C]['in']>
/**
 * The type after parsing, which differs from the payload's where a schema transforms a value or
 * fills in a default.
 */
export type InvokeInput<C extends InvokeChannel> = z.output<InvokeContract[C]['in']>
/**
 * The type before `out` has parsed the result. An object with additional fields can still match
 * it, so it is the parsing, not this type, that keeps a field such as `privateKey` from a window.
 */
export type InvokeResult<C extends InvokeChannel> = z.input<InvokeContract[C]['out']>
/**
 * The type after `out` has parsed the result, so it has only what the schema lets through.
 */
export type InvokeAnswer<C extends InvokeChannel> = z.output<InvokeContract[C]['out']>
