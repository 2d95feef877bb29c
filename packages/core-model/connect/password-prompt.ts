import type { PromptPayload } from './prompts.ts'

/** Whether a round of prompts asks for the account's password, which can be saved. */
export function isPasswordPrompt({ kind, prompts }: Pick<PromptPayload<'auth'>, 'kind' | 'prompts'>): boolean {
  if (kind !== 'keyboard-interactive') return kind === 'password'
  return prompts.length === 1 && isAccountPasswordPrompt(prompts[0]!.prompt, prompts[0]!.echo)
}

/** Whether a prompt of a keyboard-interactive round asks for the account's password and nothing else. */
export function isAccountPasswordPrompt(prompt: string, echo: boolean): boolean {
  if (echo) return false
  const match = /^(?:(\S+) )?password ?(?:for \S+)? ?:?$/.exec(normalizePrompt(prompt))
  if (!match) return false
  const leading = match[1]
  return leading === undefined || leading.endsWith("'s") || !OTHER_SECRET_RE.test(leading)
}

export function normalizePrompt(text: string): string {
  const collapsed = text.replace(/[ \t\n\v\f\r]+/g, ' ').replace(/^ | $/g, '')
  return collapsed.replace(/[A-Z]/g, (letter) => letter.toLowerCase())
}

const OTHER_SECRET_RE =
  /\b(?:one-time|otp|passcode|code|token|verification|verify|new|retype|re-enter|current|old|pin|duo|authenticator)\b/
