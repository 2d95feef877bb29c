/*
 * Describes a few commands for services, logs and timed jobs as plain data for completion. The
 * data is built once, when the module loads, and nothing here runs a command or asks the host. A
 * kind such as 'service' or 'user' only names what is to be looked up, while an array holds the
 * words themselves.
 */
import { type CommandSpec, type CommandSpecs, option, specMap, TEXT } from './spec.ts'

/**
 * Shared by systemctl itself and each subcommand from unitCommand, so an entry added here shows up
 * in all of them. None takes a value, so the word after `--now` is an argument of its own.
 */
const UNIT_OPTIONS = [
  option('--now', 'Also start or stop it at once'),
  option('--user', 'Services of this user'),
  option('--no-block', 'Do not wait until it is done'),
]

/**
 * Without `rest`, the kind in `args` holds for all arguments: in `systemctl restart a b`, both a
 * and b are services. Subcommands that act on no unit, such as daemon-reload, are written out
 * without `args`.
 */
const unitCommand = (description: string): CommandSpec => ({ description, args: 'service', options: UNIT_OPTIONS })

/**
 * The words for `--type` and `--state` are a selection; systemctl knows more, such as the type
 * path.
 */
const LIST_OPTIONS = [
  option('-a --all', 'Show inactive units too'),
  option('-t --type', 'Only units of this type', ['service', 'socket', 'timer', 'mount', 'target']),
  option('--state', 'Only units in this state', ['active', 'inactive', 'failed', 'running', 'enabled', 'disabled']),
  option('--no-pager', 'Print without a pager'),
]

/**
 * In `service cron restart` the name comes first, so `args` covers cron and `rest` the action.
 * TEXT is an empty array but still truthy, so `option` keeps it, and the 50 in `journalctl -n 50`
 * counts as the value of `-n`.
 */
export const SERVICE_SPECS: CommandSpecs = {
  systemctl: {
    description: 'Control services and the system',
    options: [...LIST_OPTIONS, ...UNIT_OPTIONS, option('--failed', 'List what has failed')],
    subcommands: specMap({
      cat: unitCommand('Show the files of a unit'),
      'daemon-reload': { description: 'Read all unit files again' },
      disable: unitCommand('Do not start it with the system'),
      edit: unitCommand('Change the settings of a unit'),
      enable: unitCommand('Start it with the system'),
      'is-active': unitCommand('Tell whether it runs'),
      'is-enabled': unitCommand('Tell whether it starts with the system'),
      'list-timers': { description: 'List timers', options: LIST_OPTIONS },
      'list-unit-files': { description: 'List installed units', options: LIST_OPTIONS },
      'list-units': { description: 'List loaded units', options: LIST_OPTIONS },
      mask: unitCommand('Make it impossible to start'),
      poweroff: { description: 'Turn the computer off' },
      reboot: { description: 'Restart the computer' },
      reload: unitCommand('Have it read its settings again'),
      'reset-failed': unitCommand('Forget that it has failed'),
      restart: unitCommand('Stop it and start it again'),
      show: unitCommand('Show all properties of a unit'),
      start: unitCommand('Start it'),
      status: unitCommand('Show how it is doing'),
      stop: unitCommand('Stop it'),
      unmask: unitCommand('Make it possible to start again'),
    }),
  },
  service: {
    description: 'Run the start script of a service',
    options: [option('--status-all', 'Show how every service is doing')],
    args: 'service',
    rest: ['start', 'stop', 'restart', 'reload', 'status'],
  },
  journalctl: {
    description: 'Read the system log',
    options: [
      option('-u --unit', 'Only this service', 'service'),
      option('-f --follow', 'Go on with new entries'),
      option('-e --pager-end', 'Begin at the end'),
      option('-n --lines', 'Show only so many', TEXT),
      option('-b --boot', 'Only since the last start'),
      option('-k --dmesg', 'Only messages of the kernel'),
      option('-p --priority', 'Only from this level on', ['emerg', 'alert', 'crit', 'err', 'warning', 'info', 'debug']),
      option('-S --since', 'Only after this time', TEXT),
      option('-U --until', 'Only before this time', TEXT),
      option('-x --catalog', 'Explain the entries'),
      option('--disk-usage', 'Show how much space the log takes'),
      option('--no-pager', 'Print without a pager'),
    ],
  },
  crontab: {
    description: 'Run commands at set times',
    args: 'file',
    options: [
      option('-e', 'Edit the table'),
      option('-l', 'Show the table'),
      option('-r', 'Remove the table'),
      option('-i', 'Ask before removing'),
      option('-u', 'Of this user', 'user'),
    ],
  },
}
