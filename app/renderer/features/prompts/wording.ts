import { isPasswordPrompt } from '#core-model/connect/password-prompt'
import type { PromptPayload } from '#core-model/connect/prompts'
import { i18n } from '../../i18n/i18n.ts'
import type { Prompt } from '../../state/prompts.ts'
import { labelNamesUser } from '../../format/ssh-text.ts'

export const hopName = (label: string, jump?: boolean): string => (jump ? i18n.t('prompts:jumpHost', { label }) : label)

/** Whether the label only repeats the address. */
function isAddressLabel(label: string, host: string, port: number): boolean {
  const address = label.slice(label.lastIndexOf('@') + 1)
  return ['', host, `${host}:${port}`, `[${host}]`, `[${host}]:${port}`].includes(address)
}

/** The name of the machine in a question about its host key. */
export function hostText({ label, host, port, jump }: PromptPayload<'hostkey-new' | 'hostkey-changed'>): string {
  return jump || !isAddressLabel(label, host, port) ? hopName(label, jump) : `${host}:${port}`
}

/** The machine's host key differs from the known one. */
export const isHostKeyMismatch = ({ kind, payload }: Prompt): boolean =>
  kind === 'hostkey-changed' || (kind === 'hostkey-new' && payload.knownKey !== undefined)

/** Who asks a question. */
const SOURCES = { password: 'app', 'keyboard-interactive': 'server', 'security-key-pin': 'local' } as const

export function authPromptView(payload: PromptPayload<'auth'>) {
  const { kind, label, username } = payload
  const password = isPasswordPrompt(payload)
  return { password, source: SOURCES[kind], showUser: password && username !== '' && !labelNamesUser(label, username) }
}
