import { ShellQuoteState, withoutComments } from '../text/shell-quoting.ts'

/** Characters that no script contains. They stand for values that only a quoted word can hold. */
const VALUE = '\ufdd0'
/** A value that begins with "-". */
const OPTION = '\ufdd1'

/** Programs that run a part of their arguments or of their input, or expand it like a shell. */
const READERS = [
  // A file that they run gets its arguments unchanged.
  String.raw`(?:ba|da|z|k|mk|a|c|tc|fi|ya|po)?sh(?!\s+[\w~./$])`,
  'eval|xargs|parallel|watch|su|runuser|at|batch|trap|alias|bind|tmux|screen|expect|g?make|systemd-run',
  'ssh|mosh|rsh|pssh|pdsh|clush|ansible|salt|scp|rsync|[ls]?ftp|telnet',
  String.raw`python[\d.]*|perl|ruby|node|php|lua|pwsh|powershell|[gm]?awk|g?sed|ed|vim?|gdb|bc`,
  'mysql|mariadb|psql|sqlite3?|mongosh|redis-cli',
]
/** Arithmetic runs the commands in the index of an array, and so does whatever takes the name of a variable. */
const EVALUATIONS = [
  String.raw`\(\(|\$\[|\$\{\w*(?:[[!(]|:\s*[\w$])`,
  String.raw`\[\[.*\s-(?:eq|ne|[lg][te])\s`,
  String.raw`(?<![\w.-])(?:let|integer|read|unset|(?:declare|typeset|local)\s+-\w*i|(?:test|\[|printf)\s+-v)\s`,
]
const READS_AGAIN = new RegExp(`(?<![\\w.-])(?:${READERS.join('|')})(?![\\w./-])|${EVALUATIONS.join('|')}`)

/** These take any text as text. What another program does with a longer text around a value is not known. */
const TEXT_PROGRAMS = new Set(
  (
    'echo printf logger wall mail notify-send tee grep egrep fgrep find ls cat head tail less wc du df stat file ' +
    'cp mv rm ln mkdir rmdir touch chmod chown cd test [ [[ basename dirname date tar zip unzip gzip curl wget'
  ).split(' '),
)
/** What may stand before the name of a program. */
const BEFORE_PROGRAM = /^(?:\w+=.*|[!{]|if|then|else|elif|while|until|do|time|sudo|nohup|exec|command|)$/s
const PROGRAM_IN_VARIABLE = /^"?\$\{?\w+\}?"?$/
/** Paths, names and variables, which no program reads as more than that. */
const LONGER_TEXT = new RegExp(`[^\\w@%+=:,./$\\{\\}~*?'"\\\\${VALUE}${OPTION}-]`)

/** What stands for the value in the script that `readsAgain` gets. */
export const markOf = (value: string): string => (value.startsWith('-') && !/^-\d*$/.test(value) ? OPTION : VALUE)

/**
 * Whether anything might read one of the marked values as more than data, although the shell gets it as one quoted word:
 * a second shell, another language or a program's options. If in doubt, it does.
 */
export function readsAgain(script: string): boolean {
  const commands = withoutComments(script)
  return READS_AGAIN.test(commands) || commandsOf(commands).some(isCommandUnsafe)
}

function isCommandUnsafe(words: string[]): boolean {
  const at = words.findIndex((word) => !BEFORE_PROGRAM.test(word))
  const program = words[at] ?? ''
  if (PROGRAM_IN_VARIABLE.test(program)) return true
  const optionsEnd = words.indexOf('--')
  const isPrinted = (index: number) => /^(?:echo|printf)$/.test(program) && index > at + 1
  return words.some((word, index) => {
    if (!word.includes(VALUE) && !word.includes(OPTION)) return false
    const isOption = /^\$?['"]*/.exec(word)![0].length === word.indexOf(OPTION)
    if (isOption && (optionsEnd < 0 || index < optionsEnd) && !isPrinted(index)) return true
    if (!LONGER_TEXT.test(word)) return false
    return !TEXT_PROGRAMS.has(program) || (word.includes('$(') && readsAgain(word.replace(/^"|"$/g, '')))
  })
}

/** The words of each command, as they are written. */
function commandsOf(script: string): string[][] {
  const state = new ShellQuoteState(false)
  const commands = [['']]
  for (const character of script) {
    state.step(character)
    const words = commands.at(-1)!
    if (state.isQuoted || !/[\s;&|()<>]/.test(character)) words.push(words.pop()! + character)
    else if (/[\n;&|()]/.test(character)) commands.push([''])
    else if (words.at(-1) !== '') words.push('')
  }
  return commands
}
