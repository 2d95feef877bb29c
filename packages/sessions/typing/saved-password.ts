import type { HostService } from '#services/hosts'
import type { SessionManager } from '../session/manager.ts'

/**
 * The password is typed here and never sent to a window; the person presses Enter. Control characters are removed,
 * because another member may have saved the password: after a Ctrl-C, the rest would go to the shell.
 */
export async function typeSavedPassword(
  sessions: SessionManager,
  hosts: HostService,
  sessionId: string,
): Promise<void> {
  const hostId = sessions.info(sessionId)?.hostId
  if (!hostId) return
  const password = (await hosts.resolve(hostId)).effectivePassword.value
  // Checked last: if the prompt had disappeared meanwhile, the shell would display the password.
  if (password && sessions.status.isAwaitingInput(sessionId))
    await sessions.write([sessionId], password.replace(/\p{Cc}/gu, ''))
}
