import type { HostService } from '#services/hosts/hosts'
import type { Session } from '../session/session.ts'

/** The saved password of the session's host, while that host certainly asks for it. */
export async function wantedPassword(session: Session, hosts: HostService): Promise<string | undefined> {
  const { hostId } = session
  if (!hostId || !(await session.secretScope())) return undefined
  const { effectivePassword, effectiveUsername } = await hosts.resolve(hostId)
  const isAsked = () => session.line.asksForPasswordOf(effectiveUsername.value ?? '')
  if (!effectivePassword.value || !isAsked() || !(await session.keyboard.mayAskForSecret())) return undefined
  // The question may have disappeared meanwhile.
  return isAsked() ? effectivePassword.value : undefined
}

/**
 * The password is typed here and never sent to a window; the person presses Enter. Control characters are removed,
 * because another member may have saved the password: after a Ctrl-C, the rest would go to the shell.
 */
export async function typeSavedPassword(session: Session, hosts: HostService): Promise<void> {
  await session.keyboard.writeOnceRead(async () => (await wantedPassword(session, hosts))?.replace(/\p{Cc}/gu, ''))
}
