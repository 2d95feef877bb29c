/*
 * Opens an SFTP channel with root's rights on an established connection. The login shell has to
 * pass assertPosixHost before openSftpAsRoot runs, which requests the channel and, when sudo wants
 * another password, asks the person and tries again. It ends with a channel, a cancelled question
 * or the error of the last request. On a connection marked isUnexpected, it neither uses a known
 * password nor lets a new one be saved.
 */
import { internalError } from '#core-model/errors'
import type { PromptPayload } from '#core-model/connect/prompts'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import { RpcError } from '#rpc/errors'
import type { Result } from '#rpc/methods'
import type { AuthBroker } from '../connect/auth.ts'
import { unlessCancelled } from '../connect/cancel.ts'
import type { OpenOptions, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'

/** Includes passwords that were tried without asking the person. */
const MAX_SUDO_PASSWORD_ASKS = 3

/** Other command lines might interpret the sudo password as a command, and log it. */
export function assertPosixHost(login: LoginShell): void {
  if (login !== null) return
  throw internalError(
    'VALIDATION',
    'Open as administrator needs a host whose login shell Velmarch has seen to be a POSIX shell (Linux, macOS, BSD): this one is not, or could not be checked',
    { sudo: 'not-posix' },
  )
}

/** Starts the host's SFTP server with sudo. Tries the login password before asking the person. */
export async function openSftpAsRoot(
  { core, prompts }: SessionDeps,
  auth: AuthBroker,
  { connId, built, result, isUnexpected }: PoolConnection,
  { progressId, signal, onProgress }: OpenOptions,
): Promise<Result<'sftp.open'>> {
  // The last hop is the host itself. Those before it are only passed through.
  const index = built.hops.length - 1
  const hop = built.hops[index]!
  const { username, password: sent } = built.spec.hops[index]!.auth
  const saved = isUnexpected ? undefined : hop.resolved.effectivePassword.value || undefined
  // A password that the login sent counts only if it was a saved one. Otherwise it has to come
  // from what the broker remembers.
  const remembered = auth.rememberedPassword(built, index) ?? (result.hops[index]?.savedPassword ? sent : undefined)
  let password = isUnexpected ? undefined : remembered
  let shallSave = false
  for (let refusals = 0; ;) {
    try {
      // The password may be undefined at first, which is enough where sudo asks for none.
      const channel = await core.request('sftp.open', { connId, sudo: { password } })
      // Saved in the host itself, because other hosts may use the same identity.
      if (shallSave && password !== undefined) await auth.saveOnHost(built, index, { password })
      return channel
    } catch (error) {
      const problem = error instanceof RpcError ? error.details?.['sudo'] : undefined
      // Only wrong passwords count. The first two lead to another question, the third gives 3 < 3
      // and ends the loop with the error. A missing password costs no attempt.
      const mayAsk =
        problem === 'wrong-password' ? ++refusals < MAX_SUDO_PASSWORD_ASKS : problem === 'password-required'
      if (!mayAsk) throw error
    }
    const canSave = !isUnexpected && (await auth.canSave(hop))
    const question: PromptPayload<'auth'> = {
      connId,
      hop: index,
      label: hop.label,
      kind: 'password',
      username,
      name: 'sudo',
      instruction: '',
      prompts: [{ prompt: 'Password:', echo: false }],
      canSave,
      sudo: true,
      ...(saved !== undefined && saved !== password && { canUseSaved: true }),
      ...(refusals > 0 && { attemptsLeft: MAX_SUDO_PASSWORD_ASKS - refusals }),
      progressId,
    }
    const wait = { type: 'wait', kind: 'password', hop: index } as const
    onProgress?.({ ...wait, open: true })
    // An abort throws here, so the wait is not reported as over.
    const answer = await unlessCancelled(prompts.request('auth', question, signal), signal)
    onProgress?.({ ...wait, open: false })
    if ('cancel' in answer)
      throw internalError('AUTH_CANCELLED', 'Open as administrator was cancelled', { sudo: 'cancelled' })
    // A request for the saved password is ignored if none was available.
    const usesSaved = answer.useSaved === true && saved !== undefined
    password = usesSaved ? saved : (answer.answers[0] ?? '')
    shallSave = !usesSaved && canSave && answer.save === true
  }
}
