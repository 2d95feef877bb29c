import { shellWord } from '#core-model/text/shell-quoting'
import { RpcError } from '#rpc/errors'
import type { Channel, Program } from '../ssh/ssh2.ts'

/** One way to start an SFTP server. Once it is ready, the channel carries nothing but SFTP packets. */
export interface ServerProgram {
  program: Program
  untilReady?: (channel: Channel) => Promise<void>
}

export interface CommandProgram extends Required<ServerProgram> {
  program: Extract<Program, { kind: 'command' }>
}

export type SudoFailure = keyof typeof SUDO_FAILURES

const PLACES = [
  'lib/openssh',
  'libexec/openssh',
  'lib/ssh',
  'libexec/ssh',
  'libexec',
  'lib',
  'lib64/misc',
  'local/libexec',
]
const [READY, ASKED, NO_SERVER, NO_SUDO] = ['@READY@', '@PASSWORD@', '@NO-SERVER@', '@NO-SUDO@']
/** Output before the server starts is kept only for its last error message. */
const KEPT_CHARACTERS = 4096

const FIND_SERVER =
  `for p in ${PLACES.map((place) => `/usr/${place}/sftp-server`).join(' ')} "$(command -v sftp-server)"; ` +
  `do [ -x "$p" ] && break; done; [ -x "$p" ] || { echo ${NO_SERVER} >&2; exit 1; }`

/** The shell takes its script from its input. */
export const FIND_SHELL = 'p=$(command -v sh)'

const throughSudoBy = (findProgram: string): string =>
  [
    `command -v sudo >/dev/null || { echo ${NO_SUDO} >&2; exit 1; }`,
    findProgram,
    'export LC_ALL=C',
    // A sudoers rule without password may allow only this program, and no shell.
    `sudo -n -- "$p" </dev/null >/dev/null 2>&1 && echo ${READY} && exec sudo -n -- "$p"`,
    // The ready mark is printed as root: before that, sudo would read the program's input as a password.
    `exec sudo -S -p ${ASKED} -- sh -c 'echo ${READY}; exec "$0"' "$p"`,
  ].join('; ')

const SUDO_FAILURES = {
  'password-required': 'sudo wants a password',
  'wrong-password': 'sudo refused the password',
  'not-allowed': 'This account may not use sudo',
  missing: 'The host has no sudo',
  'needs-tty': 'sudo wants a terminal',
  'no-sftp-server': 'The host has no sftp-server program',
  'no-answer': 'sudo did not answer',
  failed: 'sudo failed',
}

const SUDO_COMPLAINTS: [RegExp, SudoFailure][] = [
  [new RegExp(NO_SUDO), 'missing'],
  [new RegExp(NO_SERVER), 'no-sftp-server'],
  [/not in the sudoers|not allowed to|may not run sudo|afraid I can't do that/, 'not-allowed'],
  [/must have a tty|terminal is required/, 'needs-tty'],
  [/incorrect password|incorrect authentication/i, 'wrong-password'],
]

export const asSubsystem: ServerProgram = { program: { kind: 'subsystem', name: 'sftp' } }

/** For a host that has the program but not the subsystem, or whose login scripts print into the SFTP stream. */
export function asCommand(findProgram = FIND_SERVER): CommandProgram {
  return {
    program: inShell(`${findProgram}; echo ${READY}; exec "$p"`),
    untilReady(channel) {
      // Some hosts start an SFTP server in place of every command. It ends at once: no packet is that long.
      if (findProgram === FIND_SHELL) channel.write('\n'.repeat(5))
      return untilMark(channel, () => {})
    },
  }
}

export function throughSudo(password: string | undefined, findProgram = FIND_SERVER): CommandProgram {
  const untilReady = async (channel: Channel): Promise<void> => {
    let complaint = ''
    let hasAnswered = false
    try {
      await untilMark(channel, (text) => {
        complaint = (complaint + text).slice(-KEPT_CHARACTERS)
        if (!complaint.includes(ASKED)) return
        if (password === undefined) throw sudoError('password-required')
        // Anything after a line break would be a second password, or reach the server that runs as root.
        if (hasAnswered || /[\r\n]/.test(password)) throw sudoError('wrong-password')
        channel.write(`${password}\n`)
        hasAnswered = true
        complaint = ''
      })
    } catch (error) {
      if (error instanceof RpcError && error.details?.['sudo']) throw error
      const [, failure] = SUDO_COMPLAINTS.find(([pattern]) => pattern.test(complaint)) ?? []
      throw failure ? sudoError(failure) : sudoError('failed', complaint.trim().split('\n').at(-1) || undefined)
    }
  }
  return { program: inShell(throughSudoBy(findProgram)), untilReady }
}

export function sudoError(sudo: SudoFailure, message = SUDO_FAILURES[sudo]): RpcError {
  return new RpcError('SFTP_UNAVAILABLE', message, { sudo })
}

function inShell(script: string): CommandProgram['program'] {
  return { kind: 'command', command: `sh -c ${shellWord(script)}` }
}

/** Drops all output up to the ready mark. If `onComplaint` throws, waiting ends with that error. */
function untilMark(channel: Channel, onComplaint: (text: string) => void): Promise<void> {
  return new Promise((resolve, reject) => {
    let output = ''
    const onOutput = (bytes: Buffer): void => {
      output = (output + bytes.toString('latin1')).slice(-KEPT_CHARACTERS)
      if (!output.endsWith(`${READY}\n`)) return
      channel.off('data', onOutput).stderr.off('data', onError)
      resolve()
    }
    const onError = (bytes: Buffer): void => {
      try {
        onComplaint(bytes.toString())
      } catch (error) {
        reject(error)
      }
    }
    channel.on('data', onOutput).stderr.on('data', onError)
    // The last error message may arrive after "close".
    channel.once('close', () => setImmediate(reject, new RpcError('SFTP_UNAVAILABLE', 'The program ended')))
  })
}
