import { z } from 'zod'
import { asksForLogin, isSecretPromptLine, isShellPrompt, withoutSequences } from './last-line.ts'
import { lineBeforeCursor } from './terminal-text.ts'

/**
 * Why nothing is typed into a terminal on the person's behalf. "login": it is not at a shell's prompt yet; "line": the
 * person has started one; "program": something is running; "elsewhere": the prompt is that of another machine;
 * "interrupted": the person has stopped a script between two lines; "charset": the host's lacks one of the characters.
 */
export const TypingProblem = z.enum([
  'disconnected',
  'login',
  'secret',
  'line',
  'program',
  'elsewhere',
  'interrupted',
  'charset',
])
export type TypingProblem = z.infer<typeof TypingProblem>

/**
 * Where text for the person may go. "prompt": to an empty prompt of the session's own machine. "view": they look at this
 * terminal alone, so any empty prompt will do and, without Enter, any place. "anywhere": they know what stands there, and
 * want it typed. None of them lets it answer a question for a secret.
 */
export const TypingGoal = z.enum(['prompt', 'view', 'anywhere'])
export type TypingGoal = z.infer<typeof TypingGoal>

/**
 * The account and the machine that a prompt names, as in "[ann@web ~]$". It is searched for only where a word begins: a
 * host can print a line that is one long word.
 */
const OWNER = /(?<![\w.+-])([\w.+-]+)@([\w.-]+)/
/** A prompt may end in anything, but a line like these waits for an answer, or for its own end. */
const QUESTION = /[:：?？)\]…]\s*$|\.{3}\s*$|\b(?:press|enter|return|more|continue|accept)\b/i
/** Menus ask for such a thing, as in "Your choice> ". */
const MENU = /\b(?:choices?|choose|select(?:ion)?|options?|answer|menu|yes|no)\b/i
/** Many menus have no other prompt, and a progress in percent may pause at any figure. */
const LONE_SIGN = /^\s*>\s*$|\d\s*%\s*$/
/** PostgreSQL ends its prompt in "=#". */
const PROMPT_END = /(?:(?<![$#%>❯›»➜])=?[$#%>❯›»➜]+|\S)\s*$/
/** Some prompts begin in the same way and end in the state of the folder, as in "(venv) ➜  app git:(main) ✗". */
const PROMPT_SIGN = /^(?:\([^)]*\) )*([❯›»➜λ]+)/
/** Devices end a prompt in their mode, as in "switch1>", "switch1#" and "switch1(config)#". */
const NAME = /^[\w.-]+/
/** An account's shells end their prompts in one of these, and those of the administrator in the last. */
const POSIX_ENDS = ['$', '%', '#']

/** What zsh sends before each prompt. */
export const ZSH_PROMPT = '\x1b[0m\x1b[27m\x1b[24m\x1b[J'
/** What other shells send before each prompt that has a line editor, and all of them when that ends. */
const [EDITOR_ON, EDITOR_OFF] = ['\x1b[?2004h', '\x1b[?2004l']

/** Without UTF-8, bash goes on to the next row by itself, or draws the first character there twice. */
const NEXT_ROW = /\r\n\r(?=\S)|(\S)\r\1/g

/**
 * The cursor's line up to the cursor. In a narrow terminal, a prompt can fill its row, and the cursor then stands at the
 * beginning of the next one.
 */
export function promptBeforeCursor(output: string): string {
  const editorAt = output.lastIndexOf(EDITOR_ON)
  if (editorAt <= output.lastIndexOf(EDITOR_OFF)) return lineBeforeCursor(output)
  const edited = output.slice(0, editorAt) + output.slice(editorAt).replace(NEXT_ROW, '$1')
  const line = lineBeforeCursor(edited)
  if (line.trim() !== '') return line
  const zshAt = edited.lastIndexOf(ZSH_PROMPT)
  const [prompt = ''] = /^[^]*\S ?/.exec(withoutSequences(edited.slice(zshAt < 0 ? editorAt : zshAt))) ?? []
  return lineBeforeCursor(prompt)
}

/**
 * Whether a login has certainly ended at this line: a pager or a menu would take a command as keys, and leave its end to
 * the shell. `isEdited`: the line has an editor, which shells turn on at their prompts only. Without one, the line must
 * look like a prompt.
 */
export function isFirstPrompt(line: string, isEdited: boolean): boolean {
  if (asksForLogin(line) || line.trim() === '') return false
  if (ownerOf(line) && isShellPrompt(line)) return true
  if (MENU.test(line)) return false
  if (!isEdited) return isShellPrompt(line) && !LONE_SIGN.test(line)
  return isShellPrompt(line) || PROMPT_SIGN.test(line) || !QUESTION.test(line)
}

/**
 * Compares a line with the prompt of the shell in which the session began. Interpreters and shells in containers have
 * prompts too, but text for the machine must not reach them. `isAway`: the person may have gone on to another machine,
 * so only a prompt that names this one will do.
 */
export function problemAtPrompt(line: string, first: string, isAway = false): TypingProblem | undefined {
  const [own, shown] = [ownerOf(first), ownerOf(line)]
  if (isRootOf(line, own) || isRootOf(first, shown)) return undefined
  const isLikeFirst = isLike(line, first)
  if (shown && (isLikeFirst || isShellPrompt(line))) return own?.machine === shown.machine ? undefined : 'elsewhere'
  if (!isLikeFirst || own) return 'program'
  return isAway ? 'elsewhere' : undefined
}

/** Whether a prompt names the account and the machine that the first one names. */
export function namesSameOwner(line: string, first: string): boolean {
  const [own, shown] = [ownerOf(first), ownerOf(line)]
  return own !== undefined && own.account === shown?.account && own.machine === shown.machine
}

function isLike(line: string, first: string): boolean {
  const [lineEnd, firstEnd] = [endOf(line), endOf(first)]
  const [name, firstName] = [NAME.exec(line)?.[0], NAME.exec(first)?.[0]]
  if (name && name === firstName && isShellPrompt(line)) return true
  // Many interpreters have a prompt like "mysql>".
  if (lineEnd === firstEnd) return lineEnd !== '>' || !name
  if (POSIX_ENDS.includes(lineEnd) && POSIX_ENDS.includes(firstEnd)) return true
  const sign = PROMPT_SIGN.exec(line)?.[1]
  return sign !== undefined && sign === PROMPT_SIGN.exec(first)?.[1]
}

/** On some systems, the administrator's prompt names only the machine, as in "web:~ #". */
const isRootOf = (prompt: string, owner: { machine: string } | undefined): boolean =>
  owner !== undefined && endOf(prompt) === '#' && NAME.exec(prompt)?.[0] === owner.machine

const endOf = (prompt: string): string => PROMPT_END.exec(prompt)?.[0].trim() ?? ''

function ownerOf(prompt: string): { account: string; machine: string } | undefined {
  const [, account, machine] = OWNER.exec(prompt) ?? []
  return account && machine ? { account, machine } : undefined
}

/**
 * What may stand before the name of a command. Each option must match in one way only: a host can print any line, and the
 * search would take twice as long for each further option.
 */
const COMMAND_START =
  /(?:^|[\n\r;&|({])[ \t]*(?:\w+=\S*[ \t]+)*(?:(?:sudo|doas|exec|time|env|command)(?:[ \t]+-(?:u[ \t]*\S+|[^\su]\S*))*[ \t]+)?(?:\S*\/)?/
/** They may also follow the host. */
const SSH_OPTIONS = /(?:[ \t]+-(?:[46AaCKkqvXxYy]+(?=[ \t])|[BbcDEeFIiJLlmopRSWw][ \t]*\S+))*/
/** With a command for the other machine, or with options like -T and -N, ssh shows no prompt. */
const SSH = new RegExp(
  String.raw`ssh(?!${SSH_OPTIONS.source}[ \t]+(?:-[46AaCKkqvXxYy]*[GNOQTVf]|[^-\s]\S*${SSH_OPTIONS.source}[ \t]+[^-\s;&|]))`,
)
/** Their other commands return immediately. */
const TMUX = /tmux(?=[ \t]*(?:$|[\n\r;&|]|-|(?:a|at|attach(?:-session)?|new(?:-session)?)\b))/
const SCREEN = /screen(?![ \t]+-(?:ls|list|wipe|dm|v))/
const REMOTE_SHELL = new RegExp(
  `${COMMAND_START.source}(?:${SSH.source}|${TMUX.source}|${SCREEN.source}|autossh|slogin|mosh|telnet|rlogin|rsh|zellij|nsenter|chroot)(?:\\s|$)`,
)
const CONTAINER_PROGRAM = /\b(?:docker|podman|nerdctl|kubectl|oc)\b/
const RUN = /[ \t](?:exec|run)\b/
/** Each is a list of words that stand in a command in this order. */
const CONTAINER_SHELLS = [
  [CONTAINER_PROGRAM, /[ \t](?:attach|rsh)\b/],
  // Without a terminal, a command in a container returns by itself.
  [CONTAINER_PROGRAM, RUN, /[ \t](?:-\w*t\w*|--tty)\b/],
  [CONTAINER_PROGRAM, /[ \t]compose\b/, RUN],
  [
    /\b(?:lxc|incus|machinectl|virsh|multipass|vagrant|gcloud|az|aws)\b/,
    /[ \t](?:exec|shell|console|ssh|start-session)\b/,
  ],
  [/\bmachinectl[ \t]+login\b/],
]

/** Whether a command may leave the person at a prompt of another machine. */
export function leadsElsewhere(command: string): boolean {
  if (REMOTE_SHELL.test(command)) return true
  const parts = command.split(/[\n\r;&|]/)
  return parts.some((part) => CONTAINER_SHELLS.some((words) => hasInOrder(part, words)))
}

/**
 * Searches for each word once, after the one before it. In a single expression, each would be searched again from every
 * place of those before it, and a host could print a line for which that takes half a second at each key.
 */
function hasInOrder(command: string, words: readonly RegExp[]): boolean {
  let rest = command
  return words.every((word) => {
    const match = word.exec(rest)
    rest = match ? rest.slice(match.index + match[0].length) : ''
    return match !== null
  })
}

/** Only ssh names the machine from which the person came, so a local "su" does not count. */
const LOGGED_IN = /^Last login: .* from /m

/** Whether the output of a command says that it has logged in to another machine, as an alias for ssh does. */
export function tellsLogin(output: string): boolean {
  return LOGGED_IN.test(withoutSequences(output))
}

const RETURNED =
  /^(?:Connection (?:to \S+ )?(?:closed|reset)|ssh: |client_loop: |Timeout, server |\S+: Permission denied \(|Host key verification failed|\[(?:(?:remote |power )?detached|(?:server )?exited|terminated|lost |screen is terminating|mosh is exiting))/m

/** Whether the output says that a connection to another machine has ended, or has failed. */
export function tellsReturn(output: string): boolean {
  return RETURNED.test(withoutSequences(output))
}

export interface PasswordQuestion {
  /** The line that asks. */
  line: string
  /** The command that was entered before it, and its keys, without what completion and history have added. */
  command: string
  typed: string
  /** The prompt at which that command was typed. */
  prompt: string
  /** The prompt of the shell in which the session began; undefined during the login. */
  first: string | undefined
  /** The person may have been at another machine when the command was typed. */
  isAway: boolean
  /** The account that the password belongs to. Null for the passphrase of a key, which belongs to none. */
  account: string | null
  /** The person has chosen this password for this question, so it need not name the account. */
  isChosen: boolean
}

const SUDO = /^\[sudo(?:: authenticate)?\]/
/** These commands pass on the questions of other machines. */
const ASKS_FOR_OTHERS =
  /(?:^|[\s/;&|({])(?:ssh|ssh-copy-id|autossh|slogin|scp|sftp|rsync|ftp|mosh|telnet|rlogin|rsh|docker|podman|kubectl|ansible\S*)(?:\s|$)/

/**
 * Whether the question is certainly that of the session's own machine for its own account. Another machine can print
 * any text, so the command must have been entered at a prompt of this one. Only a telnet login asks before there is any
 * prompt.
 */
export function asksForOwnPassword(question: PasswordQuestion): boolean {
  const { line, command, typed, prompt, first, isAway, account, isChosen } = question
  if (!isSecretPromptLine(line)) return false
  if (first === undefined) {
    if (isAway || ownerOf(line)) return false
    return isChosen || (asksForLogin(prompt) && command.trim() === account)
  }
  if (problemAtPrompt(prompt, first, isAway)) return false
  if (account === null) return /passphrase/i.test(line)

  const [beforeSudo = '', ...sudo] = command.split(/\bsudo\b/)
  // A slow host may have shown another prompt first, and the command only after it.
  if ([beforeSudo, typed.split('sudo', 1)[0]!].some((words) => ASKS_FOR_OTHERS.test(words))) return false
  if (!SUDO.test(line)) return isChosen
  if (line.startsWith('[sudo: authenticate] Password:')) return isChosen || sudo.length > 0
  return wordsOf(line).includes(account) && (isChosen || sudo.length > 0)
}

const wordsOf = (line: string): string[] => line.split(/[\s:：]+/)
