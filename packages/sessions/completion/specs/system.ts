/*
 * Describes package managers, terminal sessions, processes, accounts and commands that run other
 * commands, as plain data for completion. Programs with subcommands hold them in a map from
 * specMap, and each subcommand is a spec of its own with its own options. Programs without them
 * state directly what their arguments and options take. Commands marked with `wraps` hand over to
 * another command line, so what follows their own options is described by the spec of the command
 * found there, not by theirs.
 */
import { type CommandSpec, type CommandSpecs, option, specMap, TEXT } from './spec.ts'

/**
 * One object shared by apt itself and those of its subcommands that change what is installed;
 * list, search, show and update go without it. It is split into the spellings `-y` and `--yes`, so
 * it fits only programs that know both. dnf spells the long form `--assumeyes` and therefore
 * builds its own option instead of using this one.
 */
const YES = option('-y --yes', 'Do it without asking')

/**
 * Builds a subcommand from a description and any number of options. `CommandSpec['options']` may
 * be undefined, which TypeScript refuses as the type of a rest parameter, and `& {}` takes the
 * undefined away. Called with a description alone, as for apt's search, it yields an empty list of
 * options rather than none. It sets no `args`, so the spec says nothing about the kind of the
 * arguments, be they packages or the script in `npm run`. A subcommand whose arguments have a
 * known kind is written as an object instead, like tmux's source-file with 'file'.
 */
const packages = (description: string, ...options: CommandSpec['options'] & {}): CommandSpec => ({
  description,
  options,
})

/**
 * Shared by the tmux subcommands that act on something that already exists, such as attach and
 * kill-session. `new` has `-s` instead, because it names a session that is yet to be made. The
 * value is free text, since Source has no kind for sessions or windows. Other programs here also
 * have a `-t` with another meaning, such as mount's for the file system, so this one is for tmux
 * alone.
 */
const TARGET = option('-t', 'This session or window', TEXT)
/**
 * Values for `kill -s`, written without the SIG prefix, so the line reads `kill -s TERM`. They are
 * a selection of the common ones, and a system knows more. The list must not become empty: an
 * empty array means free text, and `-s` would then offer no words at all.
 */
const SIGNALS = ['HUP', 'INT', 'KILL', 'QUIT', 'STOP', 'TERM', 'CONT', 'USR1', 'USR2']

/**
 * Where `wraps` is set, each option with a value must say so through `takes`, because this tells
 * where the inner command begins. In `sudo -u bob apt install`, `-u` takes a user, so bob is its
 * value and apt is the command; without `takes`, bob would look like the command. `nice -n 10
 * make` works alike, with 10 as free text. The same letter differs between programs: `-u` takes a
 * user for sudo and a variable for env, but no value for id. su is not marked, as its first
 * argument is a user and its command comes as the text of `-c`.
 */
export const SYSTEM_SPECS: CommandSpecs = {
  apt: {
    description: 'Manage packages',
    options: [YES, option('--no-install-recommends', 'Only what is needed')],
    subcommands: specMap({
      autoremove: packages('Remove what nobody needs any more', YES),
      'full-upgrade': packages('Upgrade, removing what is in the way', YES),
      install: packages(
        'Install packages',
        YES,
        option('--no-install-recommends', 'Only what is needed'),
        option('--reinstall', 'Install once more'),
      ),
      list: packages(
        'List packages',
        option('--installed', 'Only what is installed'),
        option('--upgradable', 'Only what has a newer version'),
      ),
      purge: packages('Remove packages with their settings', YES),
      remove: packages('Remove packages', YES),
      search: packages('Search for packages'),
      show: packages('Show all about a package'),
      update: packages('Get the newest lists of packages'),
      upgrade: packages('Upgrade all packages', YES),
    }),
  },
  dnf: {
    description: 'Manage packages',
    options: [option('-y --assumeyes', 'Do it without asking'), option('-q --quiet', 'Say little')],
    subcommands: specMap({
      autoremove: packages('Remove what nobody needs any more'),
      'check-update': packages('List newer versions'),
      info: packages('Show all about a package'),
      install: packages('Install packages', option('-y --assumeyes', 'Do it without asking')),
      list: packages('List packages'),
      provides: packages('Find the package of a file'),
      remove: packages('Remove packages', option('-y --assumeyes', 'Do it without asking')),
      search: packages('Search for packages'),
      upgrade: packages('Upgrade packages', option('-y --assumeyes', 'Do it without asking')),
    }),
  },
  apk: {
    description: 'Manage packages',
    options: [option('-q --quiet', 'Say little'), option('-U --update-cache', 'Get the newest lists first')],
    subcommands: specMap({
      add: packages(
        'Install packages',
        option('--no-cache', 'Keep no copy'),
        option('-t --virtual', 'As a group', TEXT),
      ),
      del: packages('Remove packages'),
      info: packages('Show all about a package'),
      list: packages('List packages'),
      search: packages('Search for packages'),
      update: packages('Get the newest lists of packages'),
      upgrade: packages('Upgrade all packages'),
    }),
  },
  npm: {
    description: 'Manage packages of JavaScript',
    options: [option('-g --global', 'For the whole computer'), option('-v --version', 'Show the version')],
    subcommands: specMap({
      ci: packages('Install exactly what is locked'),
      install: packages(
        'Install packages',
        option('-D --save-dev', 'Only for development'),
        option('-g --global', 'For the whole computer'),
        option('-E --save-exact', 'Keep to this version'),
      ),
      list: packages('List packages', option('-g --global', 'Of the whole computer')),
      outdated: packages('List newer versions'),
      run: packages('Run a script of the project'),
      start: packages('Start the project'),
      test: packages('Test the project'),
      uninstall: packages('Remove packages', option('-g --global', 'From the whole computer')),
      update: packages('Update packages'),
    }),
  },
  tmux: {
    description: 'Keep terminals running',
    options: [option('-L', 'Use the server of this name', TEXT), option('-f', 'Read this configuration', 'file')],
    subcommands: specMap({
      attach: { description: 'Return to a session', options: [TARGET, option('-d', 'Detach the others')] },
      'capture-pane': { description: 'Copy what a pane shows', options: [TARGET, option('-p', 'Print it')] },
      detach: { description: 'Leave the session running' },
      'kill-server': { description: 'End all sessions' },
      'kill-session': { description: 'End a session', options: [TARGET] },
      ls: { description: 'List sessions' },
      new: {
        description: 'Start a session',
        options: [option('-s', 'Name the session', TEXT), option('-d', 'Do not enter it'), option('-A', 'Or enter it')],
      },
      'send-keys': { description: 'Type into a pane', options: [TARGET] },
      'source-file': { description: 'Read a configuration', args: 'file' },
      'split-window': { description: 'Split a pane', options: [TARGET, option('-h', 'Side by side')] },
    }),
  },
  ps: {
    description: 'Show processes',
    options: [
      option('-e -A', 'All processes'),
      option('-f', 'With all about them'),
      option('-u', 'Of this user', 'user'),
      option('-p', 'With this number', TEXT),
      option('-C', 'Of this program', 'command'),
      option('-o', 'Show these columns', TEXT),
      option('--forest', 'As a tree'),
      option('--sort', 'In this order', ['-%cpu', '-%mem', 'pid', 'start_time']),
    ],
  },
  kill: {
    description: 'End processes',
    options: [option('-l', 'List the signals'), option('-s', 'Send this', SIGNALS)],
  },
  su: {
    description: 'Become another user',
    args: 'user',
    options: [
      option('-l --login', 'As at a login'),
      option('-c --command', 'Run this command', TEXT),
      option('-s --shell', 'With this shell', 'file'),
      option('-p --preserve-environment', 'Keep the variables'),
    ],
  },
  id: {
    description: 'Show a user and its groups',
    args: 'user',
    options: [option('-u --user', 'Only the user'), option('-G --groups', 'All groups'), option('-n --name', 'Names')],
  },
  passwd: {
    description: 'Change a password',
    args: 'user',
    options: [
      option('-l --lock', 'Lock the account'),
      option('-u --unlock', 'Unlock the account'),
      option('-e --expire', 'Ask for a new one at the next login'),
      option('-S --status', 'Show how the account is'),
    ],
  },
  mount: {
    description: 'Make a disk reachable',
    args: 'file',
    options: [
      option('-t --types', 'Of this kind', ['ext4', 'xfs', 'btrfs', 'vfat', 'nfs', 'cifs', 'tmpfs']),
      option('-o --options', 'With these options', TEXT),
      option('-a --all', 'All of the table'),
      option('-r --read-only', 'Only for reading'),
      option('--bind', 'Show a folder in a second place'),
    ],
  },
  man: {
    description: 'Read a manual page',
    args: 'command',
    options: [
      option('-k --apropos', 'Search the descriptions', TEXT),
      option('-f --whatis', 'Only the description', 'command'),
      option('-K --global-apropos', 'Search in all pages', TEXT),
    ],
  },
  which: { description: 'Find a program', args: 'command', options: [option('-a', 'All that are found')] },
  export: { description: 'Hand a variable to programs', args: 'variable', options: [option('-p', 'Show them all')] },
  unset: { description: 'Forget a variable', args: 'variable', options: [option('-f', 'A function')] },
  sudo: {
    description: 'Run a command as another user',
    wraps: true,
    options: [
      option('-u --user', 'As this user', 'user'),
      option('-g --group', 'With this group', 'group'),
      option('-i --login', 'As at a login'),
      option('-s --shell', 'Start a shell'),
      option('-E --preserve-env', 'Keep the variables'),
      option('-l --list', 'Show what is allowed'),
      option('-k --reset-timestamp', 'Ask for the password again'),
    ],
  },
  doas: {
    description: 'Run a command as another user',
    wraps: true,
    options: [option('-u', 'As this user', 'user'), option('-s', 'Start a shell'), option('-n', 'Never ask')],
  },
  env: {
    description: 'Run a command with other variables',
    wraps: true,
    options: [
      option('-i --ignore-environment', 'Begin without any'),
      option('-u --unset', 'Leave this one out', 'variable'),
      option('-C --chdir', 'Run in this folder', 'folder'),
    ],
  },
  time: { description: 'Measure how long a command takes', wraps: true, options: [option('-p', 'In plain seconds')] },
  nice: {
    description: 'Run a command with less hurry',
    wraps: true,
    options: [option('-n --adjustment', 'By so much', TEXT)],
  },
  nohup: { description: 'Run a command that outlives the terminal', wraps: true },
  watch: {
    description: 'Run a command again and again',
    wraps: true,
    options: [
      option('-n --interval', 'Every so many seconds', TEXT),
      option('-d --differences', 'Mark what has changed'),
      option('-g --chgexit', 'End when something changes'),
      option('-t --no-title', 'Without the first line'),
    ],
  },
  xargs: {
    description: 'Run a command on what is read',
    wraps: true,
    options: [
      option('-0 --null', 'Separated by zero bytes'),
      option('-n --max-args', 'So many at once', TEXT),
      option('-P --max-procs', 'So many side by side', TEXT),
      option('-I', 'Put it in place of this', TEXT),
      option('-r --no-run-if-empty', 'Not without any'),
      option('-t --verbose', 'Show the commands'),
    ],
  },
}
