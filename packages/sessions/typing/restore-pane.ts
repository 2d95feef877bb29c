import { internalError } from '#core-model/errors'
import type { PaneSpec } from '#core-model/records/workspace'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { shellWord } from '#core-model/text/shell-quoting'
import type { HostService } from '#services/hosts/hosts'
import type { Session } from '../session/session.ts'
import { Typist } from './typist.ts'

/** Returns whether the shell will be returned to the folder that the pane was saved in. */
export async function restorePane(session: Session, hosts: HostService, pane: PaneSpec): Promise<boolean> {
  if (pane.kind !== 'host') return false
  if (pane.hostId !== session.hostId) throw internalError('VALIDATION', 'The pane does not belong to this session')
  if (pane.cwd === undefined || !isSafeCwd(pane.cwd, true)) return false
  if (!(await hosts.resolve(pane.hostId)).shellIntegration.value) return false
  // Most shells keep a line that begins with a blank out of their history.
  const line = ` cd ${shellWord(pane.cwd)}\r`
  const stop = session.hooks.atPrompt.on((signal) => {
    // Rejects if the stream ends first. The next stream then tries again.
    new Typist(session, signal).type(() => line, { isWhole: true }).then(stop, () => {})
  })
  return true
}
