type Table = [names: string, harmless: RegExp][]

/**
 * Programs that run or evaluate some of their arguments or their input, and the arguments with which no value is among
 * that. There, "V" is a word with a value, "=V" one after a name, "_" any other word, and "<V" an input with a value.
 */
const READERS: Table = [
  // A file that they run gets its arguments and input unchanged.
  ['(?:ba|da|z|k|mk|a|c|tc|fi|ya|po)?sh', /^(?:-[eux]+ )*(?:-[elux]*c _ (?!.*<V)|-s (?!.*<V)|_ )/],
  [String.raw`python[\d.]*|node|php`, /^(?:-[uBm] )*(?:-[cer] )?_ /],
  ['perl|ruby', /^_ /],
  ['g?sed', /^(?:-[nErsuz]+ |-i\S* |'' )*(?:_ |(?:-e _ )+)(?:V |_ )*(?:<V )?$/],
  ['[gm]?awk', /^(?:-F\S* |-F _ |-v (?:=V|_) )*_ (?:V |_ )*(?:<V )?$/],
  ['psql|mysql|mariadb', /^(?!.*(?:-\w*[cev]|--(?!password)\S+)[ =]*V|.*<V)/],
  ['sqlite3?', /^(?:-\w+ )*V (?:_ )*$/],
  ['vim?', /^(?!.*(?:\+|-\w*[cS] |--cmd )V)/],
  ['rsync|scp', /^(?!.*(?:-\w*e|--rsh|--rsync-path)[ =]*V)/],
  [
    String.raw`source|eval|trap|watch|ssh|su|g?make|lua|pwsh|powershell|ed|ex|gdb|bc|parallel|runuser|at|batch|` +
      'crontab|alias|bind|complete|tmux|screen|expect|systemd-run|mosh|rsh|pssh|pdsh|clush|ansible|salt|[ls]?ftp|telnet|' +
      'mongo(?:sh)?|redis-cli|xargs',
    /^[^V]*$/,
  ],
]
/** Commands that do that only where they begin. Numbers and names of variables may be an index with a command in it. */
const EVALUATORS: Table = [
  ['declare|typeset|local|export|readonly', /^(?:-[agrx]+ |_ |=V )*(?:<V )?$/],
  [String.raw`\.|let|exit|return|break|continue|shift|unset|read|integer|float|repeat|logout|bye`, /^[^V]*(?:<V )?$/],
  ['env', /^(?!.*-\w*S V)/],
  ['git', /^(?!.*-c V)/],
  ['flock|script|split', /^(?!.*(?:-\w*c ?|--(?:command|filter)[ =])V)/],
  [String.raw`test|\[`, /^(?!.*-[tv] V)/],
  [String.raw`\[\[`, /^(?!.*-(?:[tv]|eq|ne|[lg][te]) V|.*V -(?:eq|ne|[lg][te]) )/],
]
const ANY_READER = READERS.map(([names]) => names).join('|')
const READER = new RegExp(`^(?:${ANY_READER})$`)
const READER_IN_TEXT = new RegExp(`(?<![\\w./-])(?:${ANY_READER})(?![\\w./-])`)

/** A script in quotes among their arguments is run as it stands. */
export const SCRIPT_RUNNER = /^(?:\w*sh|eval|trap|watch|su)$/
/** With these, awk and the like run what they have read. */
export const RUNS_DATA = /system|exec|popen|eval|getline|\|(?!\|)/

/** These take any text as text. */
export const TEXT_PROGRAM =
  /^(?:echo|logger|wall|mail|p?grep|pkill|ls|cat|curl|systemctl|service|journalctl|apt(?:-get)?|git)$/

/** Shells evaluate what these variables are set to, or run it later. */
export const READ_VARIABLE =
  /^(?:PS\d|R?PROMPT\w*|(?:BASH_)?ENV|\w*(?:EDITOR|PAGER|COMMAND)|HISTSIZE|SAVEHIST|COLUMNS|LINES|SECONDS|RANDOM|OPTIND|E?[UG]ID|SHLVL|LISTMAX|MAILCHECK|KEYTIMEOUT|FUNCNEST)\+?=/
/** Shells, cron and others run these files later. */
export const READ_FILE =
  /(?:\.\w*rc|profile|zshenv|zlogin|aliases|\.sh|\.fish|\.service|\.timer|makefile|authorized_keys|crontab)["']?$|\/(?:cron(?:\.\w+)?|default|sudoers\.d|s?bin)\//i
/** These give a part of a variable, and evaluate nothing. */
export const PLAIN_EXPANSION = /^#?(?:\w+|[@*])(?:\[[@*\d]+\])?(?:$|[%#/,^]|:?[-=+?]|:\s*-?\d+(?::\d+)?$)/

export const isReader = (program: string): boolean => READER.test(program)
export const readerIn = (text: string): string | undefined => READER_IN_TEXT.exec(text)?.[0]
export const readsValue = (program: string, shape: string): boolean => !isHarmless(READERS, program, shape)
export const evaluates = (program: string, shape: string): boolean => !isHarmless(EVALUATORS, program, shape)

function isHarmless(table: Table, program: string, shape: string): boolean {
  const entry = table.find(([names]) => new RegExp(`^(?:${names})$`).test(program))
  return !entry || entry[1].test(shape)
}
