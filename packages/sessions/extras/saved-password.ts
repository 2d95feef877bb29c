import type { HostService } from '#services/hosts'
import type { SessionManager } from '../session/manager.ts'

/**
 * The password never reaches a window, and the person presses Enter. Another member may have saved it: with a Ctrl-C
 * in it the rest would go to the shell.
 */
export async function typeSavedPassword(
  sessions: SessionManager,
  hosts: HostService,
  sessionId: string,
): Promise<void> {
  const hostId = sessions.info(sessionId)?.hostId
  if (!hostId) return
  const password = (await hosts.resolve(hostId)).effectivePassword.value
  // Asked last: had the prompt gone meanwhile, the shell would show the password.
  if (password && sessions.status.isAwaitingInput(sessionId))
    await sessions.write([sessionId], password.replace(/\p{Cc}/gu, ''))
}
