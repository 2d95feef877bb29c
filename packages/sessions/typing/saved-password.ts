import type { HostService } from '#services/hosts'
import type { SessionManager } from '../session/manager.ts'

/** The saved password of the session's host, while that host certainly asks for it. */
export async function wantedPassword(
  sessions: SessionManager,
  hosts: HostService,
  sessionId: string,
): Promise<string | undefined> {
  const hostId = sessions.info(sessionId)?.hostId
  if (!hostId || !(await sessions.secretScopeOf(sessionId))) return undefined
  const { effectivePassword, effectiveUsername } = await hosts.resolve(hostId)
  // Checked last, because the question may have disappeared meanwhile.
  const isAsked = sessions.asksForPasswordOf(sessionId, effectiveUsername.value ?? '')
  return isAsked && effectivePassword.value ? effectivePassword.value : undefined
}

/**
 * The password is typed here and never sent to a window; the person presses Enter. Control characters are removed,
 * because another member may have saved the password: after a Ctrl-C, the rest would go to the shell.
 */
export async function typeSavedPassword(
  sessions: SessionManager,
  hosts: HostService,
  sessionId: string,
): Promise<void> {
  await sessions.writeOnceRead(sessionId, async () =>
    (await wantedPassword(sessions, hosts, sessionId))?.replace(/\p{Cc}/gu, ''),
  )
}
