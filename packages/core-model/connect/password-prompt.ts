import { PASSWORD_WORDS } from '../terminal/last-line.ts'
import type { PromptPayload } from './prompts.ts'

/** Whether a round of prompts asks for the account's password, which can be saved. */
export function isPasswordPrompt({ kind, prompts }: Pick<PromptPayload<'auth'>, 'kind' | 'prompts'>): boolean {
  if (kind !== 'keyboard-interactive') return kind === 'password'
  return prompts.length === 1 && isAccountPasswordPrompt(prompts[0]!.prompt, prompts[0]!.echo)
}

/** Whether a prompt of a keyboard-interactive round asks for the account's password and nothing else. */
export function isAccountPasswordPrompt(prompt: string, echo: boolean): boolean {
  if (echo) return false
  const text = normalizePrompt(prompt)
  if (FOREIGN_PASSWORD_RE.test(text)) return true
  const match = /^(?:(\S+) )?password ?(?:for \S+)? ?:?$/.exec(text)
  if (!match) return false
  const leading = match[1]
  return leading === undefined || leading.endsWith("'s") || !OTHER_SECRET_RE.test(leading)
}

/** Whether a prompt names a secret that is not the account's password. */
export function asksForOtherSecret(prompt: string): boolean {
  return OTHER_SECRET_RE.test(normalizePrompt(prompt))
}

/**
 * Whether a prompt that is not for the account's password belongs to a change of it. In other languages, every prompt
 * with the word counts: at worst, a password is not saved.
 */
export function asksForPasswordChange(prompt: string): boolean {
  const text = normalizePrompt(prompt)
  return (text.includes('password') && /new|retype|re-enter|current|old/.test(text)) || FOREIGN_WORD_RE.test(text)
}

function normalizePrompt(text: string): string {
  const collapsed = text.replace(/[ \t\n\v\f\r]+/g, ' ').replace(/^ | $/g, '')
  return collapsed.replace(/[A-Z]/g, (letter) => letter.toLowerCase())
}

const OTHER_SECRET_RE =
  /\b(?:one-time|otp|passcode|code|token|verification|verify|new|retype|re-enter|current|old|pin|duo|authenticator)\b/

const FOREIGN_WORD_RE = new RegExp(PASSWORD_WORDS, 'iu')
/** Only the word itself, perhaps after "(ann@host)": a word before it may mean a new password. */
const FOREIGN_PASSWORD_RE = new RegExp(`^(?:\\([^)]*\\) )?(?:${PASSWORD_WORDS})\\s?[:：]?$`, 'iu')
