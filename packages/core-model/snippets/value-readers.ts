const oneOf = (names: string) => new RegExp(`^(?:${names.trim().replaceAll(/\s+/g, '|')})$`)

export const SHELL = /^\w*sh$/

/** These run the text after "-c" or the like, or else a file, or else their input. */
const RUN_SCRIPT = oneOf(String.raw`
  \w*sh source python[\d.]* node php perl ruby lua su runuser script flock split rsync vim? crontab`)
const QUERY_PROGRAMS = 'psql mysql mariadb clickhouse-client sqlite3'
/** These also run their input if they have arguments. */
export const RUN_INPUT = oneOf(`${QUERY_PROGRAMS} ed ex at batch`)
/** These run their first argument. */
export const RUN_FIRST = oneOf('g?sed [gm]?awk')
/** These run all of their arguments as one text. */
export const RUN_ALL = oneOf(
  'ssh eval trap watch alias make parallel tmux screen expect mosh [pc]ssh pdsh clush ansible',
)

export const isReader = (program: string): boolean =>
  [RUN_SCRIPT, RUN_INPUT, RUN_FIRST, RUN_ALL].some((programs) => programs.test(program))

/** A query without comments, with all values between its own quotes. Some quoted texts are themselves run. */
const QUOTING_QUERY = /^"(?!.*\b(?:program|immediate)\s*')(?:(?!--|\/\*)[^"'$`\\#\ufdd0]|'[^"'$`\\]*')*"$/is
const WORDS = /^[\p{L}\p{M}\p{N} @.,:_-]+$/u

/** Plain words cannot end the quotes around them in a query. */
export const isQuotedIn = (query: string, program: string, values: string[]): boolean =>
  oneOf(QUERY_PROGRAMS).test(program) && QUOTING_QUERY.test(query) && values.every((value) => WORDS.test(value))

/** These start another program, which stands among their arguments. */
export const LAUNCH = oneOf(`
  env nice ionice timeout setsid stdbuf strace xargs find flock sshpass docker podman kubectl lxc chroot nsenter`)

/** A program runs the next word, or the rest of this one. */
export const BEFORE_TEXT =
  /^["']*(?:-\w*[cer]$|\+.*[$\ufdd0]|--(?:command|eval|exec|execute|expression|filter|init-command|query|rsh|rsync-path)(?:=|$))/s
/** With these, awk and the like run what they read. */
export const RUNS_DATA = /system|exec|popen|eval|getline|`|\|(?!\|)/

/** Variables and files that shells, cron and others run later. */
export const RUN_LATER =
  /^\w*(?:EDITOR|PAGER|COMMAND)$|(?:\.\w*rc|[./]\w*profile|zshenv|zlogin|aliases|\.sh|\.fish|\.service|\.timer|makefile|authorized_keys|crontab)$|\/(?:cron(?:\.\w+)?|default|sudoers\.d|s?bin)\//i

/** Here, shells evaluate numbers, names of variables and prompts, and run a command that stands in them. */
export const EVALUATES = new RegExp(
  [
    String.raw`\(\(|[$\w]\[|\$\{[\w#@*]*[[:@!(~]`,
    String.raw`\b(?:let|exit|return|break|continue|shift|unset|read|integer|float|repeat)\s`,
    String.raw`\b(?:declare|typeset|local|export|readonly)\s+(?:-\w*[in]|["'$\ufdd0])`,
    String.raw`\s-(?:[tv]|eq|ne|[lg][te])\s|%[-+#\d. ]*[diouxXcfeEgG*]|\bprintf\s+(?:-v|["']?[$\ufdd0])`,
    String.raw`\b(?:PS\d|R?PROMPT\w*|(?:BASH_)?ENV|HISTSIZE|SAVEHIST|COLUMNS|LINES|SECONDS|RANDOM|OPTIND)=`,
  ].join('|'),
)
