/*
 * Gives a host's address as text, after its route is resolved; only the command form is given the
 * jump hosts.
 */
import type { Host } from '#core-model/hosts/hosts'
import { hostSshCommand, hostSshUrl } from '../../../format/ssh-text.ts'
import { sshRouteTo } from '../../../state/ssh-route.ts'

export type ShareForm = 'url' | 'command'

export async function hostShareText(host: Host, form: ShareForm): Promise<string> {
  const { target, jump } = await sshRouteTo(host)
  return form === 'url' ? hostSshUrl(target) : hostSshCommand(target, jump)
}
