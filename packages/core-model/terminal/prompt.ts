import { z } from 'zod'
import { asksForLogin, isSecretPromptLine, isShellPrompt } from './last-line.ts'

/**
 * Why nothing is typed into a terminal on the person's behalf. "login": it is not at a shell's prompt yet; "line": the
 * person has started one; "program": something is running; "elsewhere": the prompt is that of another machine;
 * "interrupted": the person has stopped a script between two lines.
 */
export const TypingProblem = z.enum(['disconnected', 'login', 'secret', 'line', 'program', 'elsewhere', 'interrupted'])
export type TypingProblem = z.infer<typeof TypingProblem>

/** The account and the machine that a prompt names, as in "[ann@web ~]$". */
const OWNER = /([\w.+-]+)@([\w.-]+)/
/** A prompt may end in anything, but a line like these waits for an answer, or for its own end. */
const QUESTION = /[:：?？)\]…]\s*$|\.{3}\s*$|\b(?:press|enter|continue|accept)\b/i
const PROMPT_END = /(?:[$#%>❯›»➜]+|\S)\s*$/
/** An account's shells end their prompts in one of these, and those of the administrator in the last. */
const POSIX_ENDS = ['$', '%', '#']

/** Whether a login has ended at this line. */
export function isFirstPrompt(line: string): boolean {
  return !asksForLogin(line) && (isShellPrompt(line) || (line.trim() !== '' && !QUESTION.test(line)))
}

/**
 * Compares a line with the prompt of the shell in which the session began. Interpreters and shells in containers have
 * prompts too, but text for the machine must not reach them.
 */
export function problemAtPrompt(line: string, first: string): TypingProblem | undefined {
  const [own, shown] = [ownerOf(first), ownerOf(line)]
  if (own && shown && isShellPrompt(line)) return own.machine === shown.machine ? undefined : 'elsewhere'
  if (!hasSameEnd(line, first)) return 'program'
  if (shown) return 'elsewhere'
  return own ? 'program' : undefined
}

function hasSameEnd(line: string, first: string): boolean {
  const ends = [line, first].map((prompt) => PROMPT_END.exec(prompt)?.[0].trim() ?? '')
  return ends[0] === ends[1] || ends.every((end) => POSIX_ENDS.includes(end))
}

function ownerOf(prompt: string): { account: string; machine: string } | undefined {
  const [, account, machine] = OWNER.exec(prompt) ?? []
  return account && machine ? { account, machine } : undefined
}

export interface PasswordQuestion {
  /** The line that asks. */
  line: string
  /** The line that was entered before it. */
  entered: string
  /** The prompt at which that command was typed. */
  prompt: string
  /** The prompt of the shell in which the session began; undefined during the login. */
  first: string | undefined
  /** The account that the password belongs to. Null for the passphrase of a key, which belongs to none. */
  account: string | null
}

const SUDO = /^\[sudo(?:: authenticate)?\]/
const LOGIN_ANSWER = /(?:login|user(?: ?name)?) ?: ?(\S+)\s*$/i

/**
 * Whether the question is certainly that of the session's own machine for its own account. Another machine can print
 * any text, so the command must have been entered at a prompt that names this one. Only a telnet login asks before
 * there is any prompt.
 */
export function asksForOwnPassword({ line, entered, prompt, first, account }: PasswordQuestion): boolean {
  if (!isSecretPromptLine(line)) return false
  if (first === undefined) return ownerOf(line) === undefined && LOGIN_ANSWER.exec(entered)?.[1] === account
  const [own, asked] = [ownerOf(first), ownerOf(prompt)]
  if (!own || own.machine !== asked?.machine) return false
  if (account === null) return /passphrase/i.test(line)
  if (!SUDO.test(line)) return false
  return line.startsWith('[sudo: authenticate] Password:') || wordsOf(line).includes(account)
}

const wordsOf = (line: string): string[] => line.split(/[\s:：]+/)
