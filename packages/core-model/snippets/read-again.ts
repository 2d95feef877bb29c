import { ShellQuoteState, withoutComments } from '../text/shell-quoting.ts'

/** Characters that no script contains. They stand for values that only a quoted word can hold. */
const VALUE = '\ufdd0'
/** A value that begins with "-". */
const OPTION = '\ufdd1'
/** A value that rsync and scp take for a path on another host, whose shell reads it. */
const REMOTE = '\ufdd2'
/** A value with an option after a blank. */
const LATE_OPTION = '\ufdd3'
const MARKS = VALUE + OPTION + REMOTE + LATE_OPTION
const HAS_MARK = new RegExp(`[${MARKS}]`)

/** Arithmetic runs the commands in the index of an array, and so does whatever takes the name of a variable. */
const EVALUATION = new RegExp(
  [
    String.raw`\(\(|\$\[|\$\{\w*(?:[[!(]|@P|:\s*[\w$])`,
    String.raw`\[\[.*\s-(?:eq|ne|[lg][te])\s`,
    String.raw`(?<![\w.-])(?:let|integer|unset|(?:declare|typeset|local)\s+-\w*i\w*|(?:test|\[|printf)\s+-v)\s`,
    String.raw`(?<![\w.-])(?:declare|typeset|local|exit|return|shift|break|continue)\s+(?:-\w+\s+)*["']*[${MARKS}]`,
    String.raw`(?<![\w.-])printf\s[^;&|\n]*%[\d.*#+ -]*[diouxXeEfFgGaA][^;&|\n]*[${MARKS}]`,
    // These run a file in the same shell.
    String.raw`(?<![\w.-])(?:\.|source)\s+<\(|(?:(?:^|[;&|\n])\s*\.|(?<![\w.-])source)\s+["']*[${MARKS}]`,
  ].join('|'),
)

const READ = /(?<![\w.-])read\s/
/** These can bring a value to `read`, and so into a variable. */
const PASSES_TEXT = /(?<!\|)\|(?!\|)|<[<(]|>/

/** After these, a value is in a variable or in the output of a command. Without quotes, a shell splits both at blanks. */
const KEEPS_VALUE = /(?<![\w.-])(?:\w+=|for\s|set\s)|\$\(/
const FUNCTION = /\(\)|(?<![\w.-])function\s/

/** A word that is the same whatever the values and variables are. */
const FIXED = new RegExp(
  `^(?:'[^'${MARKS}]*'|"(?:\\\\.|[^"\\\\$\`${MARKS}]|\\$(?![\\w({]))*"|[^'"\\\\$\`${MARKS}]*)$`,
  's',
)
const LOCAL_PATH = new RegExp(`^["']*(?:(?:~|\\$HOME|\\.{1,2})?/|${VALUE}[^:]*$)`)
/** What may stand before a path of rsync and scp. Other options take the next word, some of them as a command. */
const BEFORE_PATH = /^(?:[^-].*|-[avzhnPuxHAXrpqC]+|--|--(?:archive|delete|dry-run|exclude|include|partial|progress))$/s

const isFixed = (word = '') => FIXED.test(word)
const isFile = (word = '') => /^["']?[\w~./$]/.test(word)
/** Whether these words may be read as a script. */
const isHarmlessScript = (words: string[]) =>
  words.every(isFixed) && !readsAgain(words.map((word) => word.replaceAll(/^['"]|['"]$/g, '')).join(' '))

/**
 * Programs that run a part of their arguments or of their input, or expand it like a shell; and for which arguments they
 * certainly do that with no value.
 */
const READERS: [names: string, isHarmless: (args: string[], hasInputFile: boolean) => boolean][] = [
  // A file that they run gets its arguments unchanged.
  [
    '(?:ba|da|z|k|mk|a|c|tc|fi|ya|po)?sh',
    ([first = '', script = '', _name, ...more]) =>
      isFile(first) ||
      (/^-[elux]*c$/.test(first) &&
        !script.includes('{}') &&
        isHarmlessScript([script]) &&
        !hasReader(more) &&
        !more.join('').includes(LATE_OPTION)),
  ],
  [
    String.raw`python[\d.]*|node|php`,
    ([first = '', second]) =>
      isFile(first) ||
      /^-(?:[vV]|-version)$/.test(first) ||
      (/^-[cer]$/.test(first) && isFixed(second)) ||
      second === 'json.tool',
  ],
  ['g?sed', (args) => hasFixedProgram(args, /^-l$/)],
  ['[gm]?awk', (args) => hasFixedProgram(args, /^-[Filv]$/) && !/system|getline|\|(?!\|)/.test(args.join(' '))],
  [
    'rsync|scp',
    (args) => args.every((arg, at) => isFixed(arg) || (LOCAL_PATH.test(arg) && BEFORE_PATH.test(args[at - 1] ?? '--'))),
  ],
  // Without a command, they read one from their input.
  ['ssh|su', (args) => isHarmlessScript(args) && /^['"].*\s/.test(args.at(-1) ?? '')],
  ['xargs', ([first = '', ...command]) => /^-r?0r?$/.test(first) && !readsAgain(`${command.join(' ')} ${VALUE}`)],
  ['mysql|mariadb|psql|sqlite3?', (args, hasInputFile) => hasInputFile && args.every(isFixed)],
  ['eval|trap|watch|g?make', isHarmlessScript],
  // In fish, the prompt is a command.
  ['read', (args) => args.every(isFixed)],
  // A word that begins with "+" is a command, too.
  ['vim?', (args) => args[0] === '--' || !args.some((arg) => new RegExp(`^["']*[-+${MARKS}]`).test(arg))],
  [
    'perl|ruby|lua|pwsh|powershell|ed|gdb|bc|parallel|runuser|at|batch|crontab|alias|bind|tmux|screen|expect|' +
      'systemd-run|mosh|rsh|pssh|pdsh|clush|ansible|salt|[ls]?ftp|telnet|mongosh|redis-cli',
    () => false,
  ],
]
const ANY_READER = READERS.map(([names]) => names).join('|')
const READER = new RegExp(`^(?:.*/)?(?:${ANY_READER})$`)
const READER_IN_TEXT = new RegExp(`(?<![\\w.-])(?:${ANY_READER})(?![\\w./-])`)

/** These run the file that the next word names. */
const FILE_RUNNER = /^(?:\.|source|\w*sh)$/
/** These write files that their arguments name. */
const FILE_WRITER = /^(?:tee|cp|mv|ln|install)$/

/** These take any text as text. What another program does with a longer text around a value is not known. */
const TEXT_PROGRAMS = new Set(
  (
    'echo printf logger wall mail notify-send tee grep egrep fgrep find ls cat head tail less wc du df stat file ' +
    'cp mv rm ln mkdir rmdir touch chmod chown cd test [ [[ basename dirname date tar zip unzip gzip curl wget ' +
    'systemctl service journalctl apt apt-get dnf yum which for'
  ).split(' '),
)
const BEFORE_PROGRAM = /^(?:\w+=.*|[<>].*|[!{]|if|then|else|elif|while|until|do|time|nohup|exec|command|env|)$/s
const PROGRAM_IN_VARIABLE = /^"?\$(?:\w+|[@*]|\{[^}]*\})"?$/
/** Paths, names and variables, which no program reads as more than that. */
const LONGER_TEXT = new RegExp(`[^\\w@%+=:,./$\\{\\}~*?'"\\\\${MARKS}-]`)

/** Commands in quotes within commands in quotes. Nobody writes more, and each is read once for every one around it. */
const MAX_DEPTH = 4

/** What stands for the value in the script that `readsAgain` gets. */
export function markOf(value: string): string {
  if (value.startsWith('-') && !/^-\d*$/.test(value)) return OPTION
  if (/\s-\S/.test(value)) return LATE_OPTION
  return value.includes(':') ? REMOTE : VALUE
}

/**
 * Whether anything might read one of the marked values as more than data, although the shell gets it as one quoted word:
 * a second shell, another language or a program's options. If in doubt, it does.
 */
export function readsAgain(script: string, isFish = false, depth = 0): boolean {
  const text = withoutComments(script)
  if (EVALUATION.test(text) || (READ.test(text) && PASSES_TEXT.test(text))) return true
  if (text.includes(LATE_OPTION) && maySplitValue(text)) return true
  const state = new ShellQuoteState(isFish)
  const commands = commandsOf(text, state)
  // Words are known only where the quotes are.
  if (!state.isCertain || text.includes('`')) {
    if (READER_IN_TEXT.test(text)) return true
  } else if (commands.some((words) => hasReader(words.slice(programAt(words))))) return true
  const words = commands.flat()
  const inner = words
    .filter((word) => word.includes('$(') && !isFixed(word))
    .map((word) => word.slice(word.indexOf('$(')).replace(/"$/, ''))
  if (inner.length > 0 && (depth === MAX_DEPTH || inner.some((command) => readsAgain(command, isFish, depth + 1))))
    return true
  return runsWrittenFile(commands) || commands.some(isCommandUnsafe)
}

function maySplitValue(text: string): boolean {
  const beforeValue = (command: string) => command.slice(0, Math.max(0, command.lastIndexOf(LATE_OPTION)))
  return FUNCTION.test(text) || text.split(/[;&|\n]/).some((command) => KEEPS_VALUE.test(beforeValue(command)))
}

/** Whether a file that the script writes, which may hold a value, is run afterwards. */
function runsWrittenFile(commands: string[][]): boolean {
  const fileIn = (word: string) => word.replaceAll(/^>+|["']/g, '').replace(/^.*\/(?=.)/s, '')
  const written = commands.flatMap((words) => {
    const at = programAt(words)
    return words.filter((word, index) => word.startsWith('>') || (index > at && FILE_WRITER.test(words[at]!)))
  })
  const files = new Set(written.map(fileIn))
  const isRun = (words: string[], at: number) => at === programAt(words) || FILE_RUNNER.test(words[at - 1] ?? '')
  const first = commands.findIndex((words) => words.some((word) => HAS_MARK.test(word)))
  return commands
    .slice(first + 1)
    .some((words) => words.some((word, at) => isRun(words, at) && files.has(fileIn(word))))
}

function hasReader(words: string[]): boolean {
  const program = words[0] ?? ''
  const names = words.map((word) => word.replaceAll(/["'\\]/g, ''))
  const at = TEXT_PROGRAMS.has(program) && program !== 'find' ? -1 : names.findIndex((name) => READER.test(name))
  if (at < 0) return false
  const [, isHarmless] = READERS.find(([pattern]) => new RegExp(`^(?:.*/)?(?:${pattern})$`).test(names[at]!))!
  const rest = words.slice(at + 1)
  return !isHarmless(
    rest.filter((word) => !/^[<>]/.test(word)),
    rest.some((word) => /^<[^<]/.test(word)),
  )
}

/** Whether sed or awk gets its program as it stands in the script, and values only after it or in `withData`. */
function hasFixedProgram(args: string[], withData: RegExp): boolean {
  let hasProgram = false
  for (let at = 0; at < args.length; at++) {
    const arg = args[at]!
    if (withData.test(arg)) at++
    else if (/^--\w/.test(arg)) return false
    else if (/^-\w*[ef]$/.test(arg)) {
      hasProgram = true
      if (!isFixed(args[++at])) return false
    } else if (!hasProgram || arg.startsWith('-')) {
      if (!isFixed(arg)) return false
      // On a Mac, the suffix for -i is a word of its own.
      hasProgram ||= !/^(?:-.*|''|""|\.\w+)$/s.test(arg)
    }
  }
  return hasProgram
}

function isCommandUnsafe(words: string[]): boolean {
  const at = programAt(words)
  const program = words[at] ?? ''
  if (PROGRAM_IN_VARIABLE.test(program) || /^\w+\[.*=/s.test(program)) return true
  const optionsEnd = words.indexOf('--')
  const isPrinted = (index: number) => /^(?:echo|printf)$/.test(program) && index > at + 1
  return words.some((word, index) => {
    if (!HAS_MARK.test(word) || /^[<>]/.test(word)) return false
    // Also once it is in a variable.
    const isOption = /^(?:\w+=)?\$?['"]*/.exec(word)![0].length === word.indexOf(OPTION)
    if (isOption && (optionsEnd < 0 || index < optionsEnd) && !isPrinted(index)) return true
    const isMessage = program === 'git' && /^(?:commit|tag)$/.test(words[at + 1] ?? '')
    return LONGER_TEXT.test(word) && !isMessage && !TEXT_PROGRAMS.has(program)
  })
}

function programAt(words: string[]): number {
  let at = 0
  const skipOptions = (withValue: RegExp) => {
    while (words[at]?.startsWith('-')) at += withValue.test(words[at]!) ? 2 : 1
  }
  while (at < words.length) {
    const word = words[at]!
    if (word === 'sudo') {
      at++
      skipOptions(/^-\w*[ugp]$/)
    } else if (/^(?:docker|podman)$/.test(word) && words[at + 1] === 'exec') {
      at += 2
      skipOptions(/^-\w*[uwe]$/)
      at++
    } else if (BEFORE_PROGRAM.test(word)) at++
    else break
  }
  return at
}

/** The words of each command, as they are written. A redirection is a word that begins with its sign. */
function commandsOf(script: string, state: ShellQuoteState): string[][] {
  const commands = [['']]
  for (const character of script.replaceAll('\\\n', '')) {
    state.step(character)
    const words = commands.at(-1)!
    const word = words.at(-1)!
    if (state.isQuoted || !/[\s;&|()<>]/.test(character) || isPartOf(word, character))
      words[words.length - 1] += character
    else if (/[\n;&|()]/.test(character)) commands.push([''])
    else if (/\s/.test(character)) {
      if (!/^[<>]*$/.test(word)) words.push('')
    } else if (/^(?:\d*|[<>]+)$/.test(word)) words[words.length - 1] = word.replace(/\d+/, '') + character
    else words.push(character)
  }
  return commands
}

/** `\;` ends a command of find. */
const isPartOf = (word: string, character: string): boolean =>
  character === '&' ? /^[<>]+$/.test(word) : /(?<!\\)(?:\\\\)*\\$/.test(word) && word + character !== '\\;'
