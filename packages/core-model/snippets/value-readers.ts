/** Also with a version, as in "php8.2". */
const oneOf = (names: string) => new RegExp(`^(?:${names.trim().replaceAll(/\s+/g, '|')})[\\d.]*$`)

/** What follows their first argument, a file, is meant for the script in that file. */
export const INTERPRETER = oneOf(String.raw`(?!mongo)\w*sh python node(?:js)? php perl ruby lua powershell [Rr]script`)
/** These run the text after "-c" or the like, or else a file, or else their input. */
const RUN_SCRIPT = oneOf('source su sg runuser script flock split rsync n?vim? crontab lftp smbclient mongo(?:sh)?')
const QUERY_PROGRAMS = 'psql mysql mariadb clickhouse-client sqlite'
/** These also run their input if they have arguments. */
export const RUN_INPUT = oneOf(`${QUERY_PROGRAMS} ed ex at batch`)
/** These run their first argument. */
export const RUN_FIRST = oneOf('g?sed [gm]?awk')
/** These run all of their arguments as one text. */
export const RUN_ALL = oneOf(`
  ssh autossh eval trap watch alias make parallel tmux screen expect mosh [pc]ssh parallel-ssh p?dsh clush ansible
  salt rails`)

export const isReader = (program: string): boolean =>
  [INTERPRETER, RUN_SCRIPT, RUN_INPUT, RUN_FIRST, RUN_ALL].some((programs) => programs.test(program))

/** A query without comments, with all values between its own quotes. Some quoted texts are themselves run. */
const QUOTING_QUERY = /^"(?!.*\b(?:program|immediate)\s*')(?:(?!--|\/\*)[^"'$`\\#\ufdd0]|'[^"'$`\\]*')*"$/is
/** A single replacement, whose flags run nothing. */
const REPLACEMENT = /^(["'])s([/|#])(?:(?:\\.|\$(?=\2)|(?!\2)[^\\`$])*\2){2}[gIip\d]*\1$/s
const WORDS = /^[\p{L}\p{M}\p{N} @.,:_-]+$/u

/** Plain words cannot end the quotes around them in a query, or their part of a replacement. */
export const isQuotedIn = (text: string, program: string, values: string[]): boolean =>
  ((oneOf(QUERY_PROGRAMS).test(program) && QUOTING_QUERY.test(text)) ||
    (program === 'sed' && REPLACEMENT.test(text))) &&
  values.every((value) => WORDS.test(value))

/** All others may start the programs that stand among their arguments. */
export const STARTS_NONE = oneOf(
  String.raw`echo printf for case select set test \[\[? [ef]?grep rsync useradd usermod ufw ip6?tables`,
)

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
