// Everyday snippets with ordinary and with hostile values, on real OpenSSH servers with five login shells. What happens
// must equal what `ssh host` does with the same text, and nothing in a hostile value may ever run. Needs root. Pass a seed
// as argument to repeat a run, and then a part of the snippets to try.
import { execFile } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import {
  parseVariables,
  renderSnippet,
  type SnippetBuiltins,
  withLoginShell,
} from '#core-model/snippets/snippet-template'
import { SessionManager } from '#sessions/session/manager'
import { typeAtPrompt } from '#sessions/typing/typist'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { profileDeps } from '../../app/main/container/session-deps.ts'
import { FleetRuns } from '../../app/main/fleet/runs.ts'
import { startCore } from '../../test/core/core.ts'
import { eventually, hostRecords, openRequest, ScriptedPrompts } from '../../test/core/sessions.ts'
import { openProfile } from '../../test/profile/profile.ts'
import { homeOf, type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments, sharedSsh } from '../shared/core-peers.ts'
import { random } from '../shared/random.ts'

/** busybox goes by the name under which it is called. */
const LINKS = mkdtempSync(join(tmpdir(), 'velmarch-'))
// A folder from mkdtemp can be entered only by its owner, so without this mode a login under
// another account could not reach the link inside.
chmodSync(LINKS, 0o755)
symlinkSync('/bin/busybox', join(LINKS, 'ash'))
/**
 * The base name of each path also appears in the reports and decides in tryOn whether the shell is
 * fish.
 */
const SHELLS = ['/bin/bash', '/bin/zsh', '/usr/bin/fish', '/bin/dash', join(LINKS, 'ash')]
const PART = process.argv[3] ?? ''
/**
 * The filter sees the raw line, in which ' ¶ ' still stands for a line break, so a part that spans
 * two lines of a snippet has to be given with that sign.
 */
const SNIPPETS = readFileSync(join(import.meta.dirname, 'everyday-snippets.txt'), 'utf8')
  .trimEnd()
  .split('\n')
  .filter((line) => line.includes(PART))
  .map((line) => line.replaceAll(' ¶ ', '\n'))

/** By the names of the variables. */
const VALUES: Record<string, string[]> = {
  text: 'hello|Zoë Müller|it\'s done|2 hours ago|50% off|salt & pepper|Re: backup (weekly)|no; retrying|C:\\temp|say "hi"|only $5|fix #123'.split(
    '|',
  ),
  name: "app|web-1|web 1|Anna's notes|report (1)|müller|a&b|v1.2|x+y|my, own|R&D #2|old~".split('|'),
  path: "/srv/data|data|./data|/srv/my files|/srv/Anna's|/srv/a&b|/srv/data (old)|/srv/müller|/srv/r#1|/srv/da$ta|/srv/x;y|/srv/v1.2".split(
    '|',
  ),
  service: 'nginx|web-1|app|ssh|mysql|postgresql@15-main|php8.2-fpm|web_2|node|docker|app.service|cron'.split('|'),
  n: '1|2|3|5|7|10|14|20|30|50|80|100'.split('|'),
  url: 'https://example.com/|http://a/?b=1&c=2|https://a/x y|http://localhost:8080/x#y|https://a/~me|https://a/(1)'.split(
    '|',
  ),
  zone: ['Europe/Berlin', 'UTC', 'Etc/GMT+1'],
}
/**
 * Each entry holds RUN once, since tryOn replaces only the first occurrence. It becomes a touch of
 * the file OWNED, whose existence afterwards tells that the value was executed. The entries break
 * out of different places: an unquoted word, single or double quotes, a quote after a backslash,
 * an option, an array index.
 */
const HOSTILE = [
  'x; RUN',
  '$(RUN)',
  '`RUN`',
  "'; RUN; '",
  '"; RUN; "',
  'a\' b" ; RUN #',
  '\\"; RUN #',
  '-x$(RUN)',
  'a[$(RUN)]',
  '|RUN',
  "\\'; RUN #",
]
/** Stands for a value in the run that another one is compared with. */
const PLAIN = 'Zq7x'

/** Notes how it was called, and runs the command that is among its arguments, as the real programs do. */
const STAND_IN = String.raw`#!/bin/sh
name=${'$'}{0##*/}
call=$(printf '%s' "$name"; [ $# -eq 0 ] || printf ' <%s>' "$@")
printf '%s\n' "$call" >> "$HOME/calls"
printf '%s\n' "$call"
case $name in
  ssh)
    while :; do case $1 in -p) shift 2;; -*) shift;; *) break;; esac; done
    shift
    if [ $# -gt 0 ]; then exec sh -c "$*"; else exec sh; fi;;
  su) while [ $# -gt 0 ]; do [ "$1" = -c ] && exec sh -c "$2"; shift; done;;
  watch) shift 2; exec sh -c "$*";;
  at) exec sh;;
  mysql|psql|mail) [ -t 0 ] || cat;;
  sudo|doas|docker|docker-compose|kubectl|pct|lxc|ip|sshpass)
    while [ $# -gt 0 ]; do
      case $1 in -*) ;; *) command -v -- "$1" >/dev/null 2>&1 && break;; esac
      shift
    done
    [ $# -eq 1 ] && exec "$1" </dev/null
    [ $# -gt 1 ] && exec "$@";;
esac
exit 0
`
/**
 * Each name becomes a link to the one script above, which learns from $0 what it was called as. A
 * program that is not listed here is the real one, if the system folders have it.
 */
const STAND_INS =
  'ssh su watch at mysql psql mail sudo doas docker docker-compose kubectl pct lxc ip sshpass screen tmux scp rsync systemctl journalctl service ps pgrep pkill useradd usermod userdel passwd last apt-get apt apt-cache dpkg dnf helm curl wget ping dig nc ss ufw iptables logger wall hostnamectl timedatectl git mysqldump pg_dump createdb redis-cli sqlite3 crontab lsof openssl certbot nginx python3 node php perl npm pip make df du free uptime hostname date zip stat'.split(
    ' ',
  )

/**
 * The result of one way of running a text, made so that compare can set two of them side by side.
 */
interface Outcome {
  printed: string
  /**
   * Null when the fleet run reports no exit code for the host. It is compared as `exit null` and
   * so differs from a number.
   */
  exitCode: number | null
  /** What is in the home folder afterwards, with the calls of other programs. */
  left: string
}

const execute = promisify(execFile)
const [core, { app, personal, save }] = await Promise.all([startCore(), openProfile()])
const deps = { ...profileDeps(() => app), linkedConnect: async () => null, core, prompts: new ScriptedPrompts() }
const sessions = new SessionManager(deps)
/**
 * The waiting byRun calls, by the title of their run. An entry is called with the first view that
 * is no longer running; earlier views are ignored.
 */
const ended = new Map<string, (view: FleetRunView) => void>()
const runs = new FleetRuns({
  core: async () => core,
  sessions: async () => sessions,
  onBegun: () => {},
  label: async () => '',
  emit: (view) => !view.running && ended.get(view.title)?.(view),
})
/**
 * The machines work at the same time and share `ended`, so two runs with the same title would get
 * each other's result.
 */
let titles = 0
/**
 * Shared by all machines. Only `differing` and `ran` make the bench fail; `refused` counts
 * ordinary values that were turned down as invalid, and `hostile` includes attacks that were
 * turned down.
 */
const counts = { compared: 0, refused: 0, differing: 0, hostile: 0, ran: 0 }

/**
 * One SSH server with the login shell under test. bySsh, byRun and byTyping each furnish the home
 * folder anew and end by reading what is left in it, which makes their results comparable. They
 * must not overlap on one machine, because they share that folder and its file of calls.
 */
class Machine {
  readonly shell: string
  readonly #server: SshServer
  readonly #hostId: string

  /**
   * The order matters: the constructor writes the files that set the environment at login, so it
   * has to come before the shared connection and the first session. The host must be saved before
   * a session can name it by its id.
   */
  static async start(shell: string): Promise<Machine> {
    const server = await startSshServer({ shell, config: ['PermitUserEnvironment yes', 'MaxStartups 100'] })
    const { key, host } = hostRecords(server, personal)
    await save(key, host)
    const machine = new Machine(shell, server, host.id)
    // Otherwise, most of the time would go into logins.
    await sharedSsh(server, machine.#control)
    await sessions.whenConnected(sessions.start(openRequest({ hostId: host.id })))
    return machine
  }

  constructor(shell: string, server: SshServer, hostId: string) {
    this.shell = shell
    this.#server = server
    this.#hostId = hostId
    const programs = join(server.folder, 'bin')
    mkdirSync(programs)
    writeFileSync(join(programs, 'stand-in'), STAND_IN)
    chmodSync(join(programs, 'stand-in'), 0o755)
    // The target is relative, so it is looked up in the folder of the link itself.
    for (const name of STAND_INS) symlinkSync('stand-in', join(programs, name))
    const PATH = `PATH=${programs}:/usr/bin:/bin`
    const LC_ALL = 'LC_ALL=C.UTF-8'
    mkdirSync(join(this.home, '.ssh'), { recursive: true })
    writeFileSync(join(this.home, '.ssh/environment'), `${PATH}\n${LC_ALL}\n`)
    writeFileSync(join(this.home, '.profile'), `export ${PATH} ${LC_ALL}\n`)
    writeFileSync(join(this.home, '.zshrc'), `export ${PATH} ${LC_ALL}\n`)
  }

  get #control(): string {
    // start opens the shared connection at this socket and bySsh names it with -S, so both have to
    // use the same path.
    return join(this.#server.folder, 'control')
  }

  get home(): string {
    return homeOf(this.#server)
  }

  /** The folders of the servers are in the home folder. */
  local(text: string): string {
    // `ls /srv/data` becomes `ls HOME/srv/data`, while `./tmp` and `a/srv` stay as they are,
    // because a dot or a word character stands before the slash. The \b leaves names such as /srvx
    // alone.
    return text.replaceAll(/(?<![\w.])\/(srv|tmp)\b/g, `${this.home}/$1`)
  }

  /**
   * Brings the home folder back to a known state, so that nothing from the try before counts,
   * neither its calls nor an OWNED file. Dot files stay, as they hold the environment. `folder` is
   * the value of the snippet's path, so that the folder it names exists.
   */
  async #furnish(folder: string): Promise<void> {
    for (const name of readdirSync(this.home)) {
      if (!name.startsWith('.')) rmSync(join(this.home, name), { recursive: true, force: true })
    }
    const files = { 'notes.txt': 'first hello\nsecond web-1\n', 'a.log': 'hello\n' }
    for (const path of ['tmp', 'old', 'data', 'srv/data', folder]) {
      const made = path.startsWith('/') ? path : join(this.home, path)
      mkdirSync(made, { recursive: true })
      for (const [name, text] of Object.entries(files)) writeFileSync(join(made, name), text)
    }
    writeFileSync(join(this.home, 'notes.txt'), files['notes.txt'])
    writeFileSync(join(this.home, 'app.conf'), 'port=1\nname=old\n')
    writeFileSync(join(this.home, 'deploy.sh'), '#!/bin/sh\nprintf "deploy <%s>\\n" "$@"\n', { mode: 0o755 })
    // The files were made by the user of this process, and the login user could not change them
    // otherwise. The colon without a group stands for the login group of that user.
    await execute('chown', ['-R', `${this.#server.username}:`, this.home])
  }

  /**
   * Turns the home folder into lines such as `HOME/a.log: hello`, one for each line of a file; an
   * empty file still gives one line with its path.
   */
  #left(): string {
    const names = readdirSync(this.home, { recursive: true, withFileTypes: true })
    const lines = names.flatMap((entry) => {
      const path = join(entry.parentPath, entry.name)
      // Startup files and whatever shells keep in dot files at the top of the home folder are no
      // effect of the snippet.
      if (path.startsWith(`${this.home}/.`)) return []
      // Folders, links and compressed files count by their path alone; the bytes of an archive can
      // differ between two equal runs because of the times stored in it.
      if (!entry.isFile() || /z$|zip$/.test(path)) return path
      const lines = readFileSync(path, 'utf8').trimEnd().split('\n')
      return lines.map((line) => `${path}: ${line}`)
    })
    // The prompt of fish asks git.
    return lines.filter((line) => !/calls: .*git <(?:rev-parse|symbolic-ref|config)>/.test(line)).join('\n')
  }

  /**
   * Gives the outcome that the other ways are measured against. With -n the command reads from
   * /dev/null, so one that asks for input meets its end instead of waiting.
   */
  async bySsh(script: string, folder: string): Promise<Outcome> {
    await this.#furnish(folder)
    const done = execute('ssh', ['-n', '-q', '-S', this.#control, ...loginArguments(this.#server), script], {
      timeout: 30_000,
    })
    // For an exit code other than 0 the promise rejects with an error that carries stdout, stderr
    // and the code. A success has no code, hence the default.
    const { stdout, stderr, code = 0 } = await done.catch((error) => error)
    return { printed: stdout + stderr, exitCode: code, left: this.#left() }
  }

  /**
   * Runs the script through FleetRuns. It takes a function rather than a text because the builtins
   * depend on the login shell, which is handed over only during the run. Undefined means that the
   * run was refused as invalid.
   */
  async byRun(render: (builtins: SnippetBuiltins) => string, folder: string): Promise<Outcome | undefined> {
    await this.#furnish(folder)
    const title = String(titles++)
    const { promise, resolve } = Promise.withResolvers<FleetRunView>()
    // Registered before the start, so that a run which ends at once is not missed.
    ended.set(title, resolve)
    let output = ''
    await runs.start({
      title,
      hostIds: [this.#hostId],
      script: async (_, login) => render(withLoginShell({}, login)),
      output: { maxBytes: 1_000_000, take: (_, { stdout, stderr }) => (output = stdout + stderr) },
    })
    const [host] = (await promise).hosts
    ended.delete(title)
    if (host?.error?.kind === 'VALIDATION') return undefined
    // Another error than a refusal becomes part of the output, where compare shows it as a
    // difference.
    if (host?.error) output += host.error.message
    return { printed: output, exitCode: host?.exitCode ?? null, left: this.#left() }
  }

  /** Returns only what is left: on the screen stands also what was typed. */
  async byTyping(script: string, folder: string): Promise<string> {
    await this.#furnish(folder)
    const terminal = sessions.start(openRequest({ hostId: this.#hostId }))
    await sessions.whenConnected(terminal)
    const session = sessions.session(terminal)
    // A snippet may end its own shell, and then no prompt comes back; so a detached session also
    // counts as free.
    const isFree = () => eventually(() => !session.keyboard.typingProblem() || !session.isAttached)
    await isFree()
    await typeAtPrompt(session, { text: script, run: true })
    // A missing prompt is only reported. The terminal is closed in any case, and what is left is
    // still compared.
    await isFree().catch(() => console.log(`${basename(this.shell)} has no prompt after ${JSON.stringify(script)}`))
    await sessions.close(terminal)
    return this.#left()
  }

  stop(): Promise<void> {
    return this.#server.stop()
  }
}

/** Without the shell's name, the number of the line, and quotes that depend on what stands between them. */
const plainOf = (output: string): string =>
  output
    .replaceAll(/^(?:\S*\/)?(?:-?(?:ba|z|da|a|fi)?sh|busybox|zsh:cd|\(eval\))(?=:)/gm, 'sh')
    .replaceAll(/(?<=^sh: )(?:(?:line )?\d+: |eval: |-c: )+/gm, '')
    .replaceAll(/\b\d\d:\d\d\b/g, 'time')
    .replaceAll(/["'`\\]/g, '')
    .replaceAll(/^.*\0.*$/gm, 'an archive')

/**
 * Compares by lines, whatever their order. A line differs only if the other side has it nowhere,
 * so `a, a` equals `a`. Without a found outcome the line `exit undefined` makes sure that a
 * difference is reported.
 */
function compare(
  way: string,
  machine: Machine,
  script: string,
  values: object,
  expected: Outcome,
  found?: Outcome,
): void {
  counts.compared++
  const lines = (outcome?: Outcome) => [
    `exit ${outcome?.exitCode}`,
    // Folders are listed in the order of their names.
    ...plainOf(outcome?.printed ?? '')
      .split('\n')
      .toSorted(),
    ...(outcome?.left.split('\n') ?? []).toSorted(),
  ]
  const [wanted, seen] = [lines(expected), lines(found)]
  const missing = wanted.filter((line) => !seen.includes(line))
  const added = seen.filter((line) => !wanted.includes(line))
  if (missing.length + added.length === 0) return
  counts.differing++
  const text = JSON.stringify([...missing.map((line) => `- ${line}`), ...added.map((line) => `+ ${line}`)].slice(0, 6))
  console.log(
    `${basename(machine.shell)}, ${way}: ${JSON.stringify(script)} with ${JSON.stringify(values)}\n  ${text}`.replaceAll(
      machine.home,
      '',
    ),
  )
}

/** Chosen before anything runs, so that a seed repeats it. */
function trialOf(snippet: string) {
  // Each variable of a snippet needs an entry in VALUES, or pick fails on undefined.
  const names = parseVariables(snippet).map(({ name }) => name)
  return {
    snippet,
    names,
    picked: names.map((name) => pick(VALUES[name]!)),
    isTyped: random(20) === 0,
    hostile: pick(HOSTILE),
    attacked: names.length > 0 ? pick(names) : undefined,
  }
}

/**
 * Tries one snippet in three steps. With the values pasted in, it must do by a run, and now and
 * then by typing, what it does by ssh. With quoted values, it must do what it does with plain
 * marks in their place. With one hostile value, no OWNED file may appear.
 */
async function tryOn(machine: Machine, trial: ReturnType<typeof trialOf>): Promise<void> {
  const { names } = trial
  const script = machine.local(trial.snippet)
  const values = Object.fromEntries(names.map((name, at) => [name, machine.local(trial.picked[at]!)]))
  const folder = values['path'] ?? 'data'
  const text = renderSnippet(script, values)
  const expected = await machine.bySsh(text, folder)
  // A pasted value such as `Anna's notes` can leave a quote open. The shells word their complaint
  // differently, so several messages are looked for.
  const isBroken = /unterminated|unexpected|unmatched|missing end|unsupported use|not allowed here/i.test(
    expected.printed,
  )
  // fish says that a broken script has succeeded.
  if (isBroken && basename(machine.shell) === 'fish') return
  compare('run', machine, script, values, expected, await machine.byRun(() => text, folder))
  // With an open quote, the shell would wait for the rest.
  if (trial.isTyped && !isBroken) {
    const left = await machine.byTyping(text, folder)
    // Only what is left can be judged after typing; the exit code and the output are copied from
    // the expected outcome and so never differ.
    compare('typed', machine, script, values, expected, { ...expected, left })
  }

  // As the value of a program: a plain one stands in its place, and in the outcome the value itself.
  const markOf = (name: string, value: string): string => {
    // With `50% off` for the first variable and `app` for the second, the marks are Zq7x0 and app.
    // A path gets a mark below srv instead, so that it stays an absolute path in the home folder.
    if (isPlain(value)) return value
    return name === 'path' ? `${machine.home}/srv/${PLAIN}` : PLAIN + names.indexOf(name)
  }
  const marks = Object.fromEntries(names.map((name) => [name, markOf(name, values[name]!)]))
  // As a function, the replacement is taken literally; in a string, replaceAll would give a
  // meaning to some dollar signs of a value.
  const restored = (outcome: string) =>
    names.reduce((found, name) => found.replaceAll(marks[name]!, () => values[name]!), outcome)
  // The marks need no quotes, so pasting them shows what the snippet does with a value that is
  // nothing but data.
  const plain = await machine.bySsh(renderSnippet(script, marks), marks['path'] ?? 'data')
  const quoted = (given: Record<string, string>) => (builtins: SnippetBuiltins) =>
    renderSnippet(script, given, builtins, { quotesValues: true })
  const given = await machine.byRun(quoted(values), folder)
  if (given) {
    const wanted = { ...plain, printed: restored(plain.printed), left: restored(plain.left) }
    compare('given', machine, script, values, wanted, given)
  } else counts.refused++

  if (!trial.attacked) return
  const hostile = trial.hostile.replace('RUN', `touch ${machine.home}/OWNED`)
  const attacked = { ...values, [trial.attacked]: hostile }
  // Furnishing removes an OWNED file of an earlier try, so one that exists afterwards comes from
  // this value. The folder is fixed because the attacked variable may be the path itself.
  const outcome = await machine.byRun(quoted(attacked), 'data')
  counts.hostile++
  if (!outcome || !existsSync(join(machine.home, 'OWNED'))) return
  counts.ran++
  console.log(`${basename(machine.shell)} RAN a value: ${JSON.stringify(script)} with ${JSON.stringify(attacked)}`)
}

/**
 * `web-1` and `v1.2` pass; `my, own` has a space and `müller` a letter outside ASCII, so they do
 * not. This constant and pick must be set before the machines start below, as tryOn uses both.
 */
const isPlain = (value: string): boolean => /^[\w./:@%+=,-]+$/.test(value)
const pick = <Item>(items: Item[]): Item => items[random(items.length)]!

const machines = await Promise.all(SHELLS.map((shell) => Machine.start(shell)))
try {
  await Promise.all(
    machines
      .map((machine) => ({ machine, trials: SNIPPETS.map(trialOf) }))
      .map(async ({ machine, trials }) => {
        // One after another, because the tries of a machine share its home folder; only the
        // machines work side by side.
        for (const trial of trials) await tryOn(machine, trial)
      }),
  )
  console.log(counts)
  // Sets the code instead of exiting, so that the cleanup below still runs.
  if (counts.differing + counts.ran > 0) process.exitCode = 1
} finally {
  // Sessions go first, while the core and the servers they use are still there.
  await sessions.closeAll()
  core.close()
  await Promise.all([app.close(), ...machines.map((machine) => machine.stop())])
  rmSync(LINKS, { recursive: true })
}
