import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { basename, join } from 'node:path'
import { descendants, type Process } from '../system/processes.ts'
import { freePort } from './servers.ts'

/** Of the accounts that a server gets where tests run as root. */
export const TEST_PASSWORD = 'velmarch test'

/** A host on which no SFTP server can be started in any way, as on many routers. */
export const WITHOUT_SFTP: SshServerOptions = {
  sftp: false,
  config: [
    'ForceCommand echo Welcome; case $SSH_ORIGINAL_COMMAND in *sftp-server*) exit 1; esac; eval "$SSH_ORIGINAL_COMMAND"',
  ],
}

export interface SshServer {
  host: string
  port: number
  username: string
  /** Its temporary files: also host keys and whatever a test adds. */
  folder: string
  /** OpenSSH private key that may log in, and its public line. */
  privateKey: string
  publicKey: string
  /** What the server said so far. */
  log: () => string
  /** How many logins it has let in so far. */
  accepted: () => number
  /** The processes that serve its connections now. */
  children: () => Process[]
  /** Ends every connection without a goodbye. New ones are still accepted. */
  dropConnections: () => void
  stop: () => Promise<void>
}

export type Login = Pick<SshServer, 'host' | 'port' | 'username' | 'folder' | 'privateKey'>

export interface SshServerOptions {
  /** Further lines of sshd_config. They hold over the ones set here. */
  config?: readonly string[]
  /** A free one by default. */
  port?: number
  /** The lines of a PAM service of the server's own: passwords and codes are then asked by keyboard-interactive. */
  pam?: readonly string[]
  /** The command of its SFTP subsystem; false for none. */
  sftp?: string | false
  /** Whose account it shares, in place of one of its own. */
  sharedWith?: Pick<SshServer, 'username'>
  /** As root only: what the server's account may run with sudo. "USER" stands for its name. */
  sudo?: string
  /** As root only: the login shell of the server's account. */
  shell?: string
}

/**
 * OpenSSH's server on a free port of 127.0.0.1. As root it has an account of its own, with a password, an empty home and
 * a tmux of its own, which goes with it. An ordinary user logs in to his own account, with `privateKey` alone.
 */
export async function startSshServer({
  config = [],
  port,
  pam,
  sftp = 'internal-sftp',
  sharedWith,
  sudo,
  shell,
}: SshServerOptions = {}): Promise<SshServer> {
  const isRoot = process.getuid?.() === 0
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-sshd-'))
  const account = isRoot && !sharedWith ? installAccount(folder, shell, sudo) : undefined
  const username = account?.name ?? sharedWith?.username ?? userInfo().username
  const home = homeOf({ folder })
  mkdirSync(home, { recursive: true })
  execFileSync('chown', [`${username}:`, home])
  const hostKey = makeKey(join(folder, 'host_ed25519'))
  const loginKey = makeKey(join(folder, 'login_ed25519'))
  writeFileSync(join(folder, 'authorized_keys'), readFileSync(`${loginKey}.pub`))
  // The server's own account looks at the keys too.
  execFileSync('chmod', ['-R', 'go+rX', folder])
  execFileSync('chmod', ['600', hostKey, loginKey])
  if (isRoot) mkdirSync('/run/sshd', { recursive: true })

  const service = pam && installService(folder, pam)
  const listenPort = port ?? (await freePort())
  const lines = [
    ...config,
    `Port ${listenPort}`,
    'ListenAddress 127.0.0.1',
    `HostKey ${hostKey}`,
    `AuthorizedKeysFile ${join(folder, 'authorized_keys')}`,
    'PidFile none',
    'StrictModes no',
    `UsePAM ${pam ? 'yes' : 'no'}`,
    'PermitRootLogin yes',
    'MaxStartups 100',
    'LogLevel VERBOSE',
    'PrintMotd no',
    // No test writes into the home of whoever runs it.
    `SetEnv TMUX_TMPDIR=${home} HOME=${home}`,
    ...(sftp ? [`Subsystem sftp ${sftp}`] : []),
  ]
  const configFile = join(folder, 'sshd_config')
  writeFileSync(configFile, `${lines.join('\n')}\n`)

  const remove = (): void => {
    service?.remove()
    account?.remove()
    // Nobody but root could empty a folder that a test has made read-only.
    execFileSync('chmod', ['-R', 'u+w', folder])
    rmSync(folder, { recursive: true, force: true })
  }

  const [program, ...args] = [...terminalOwner(), service?.program ?? '/usr/sbin/sshd', '-D', '-e', '-f', configFile]
  const server = spawn(program!, args)
  const closed = new Promise<void>((resolve) => server.once('close', () => resolve()))
  let log = ''
  await new Promise<void>((resolve, reject) => {
    server.stderr.on('data', (chunk) => {
      log += String(chunk)
      if (log.includes('Server listening')) resolve()
    })
    void closed.then(() => reject(new Error(`sshd did not start: ${log}`)))
  }).catch((error: unknown) => {
    remove()
    throw error
  })

  const dropConnections = (): void => {
    const pids = descendants(server.pid!).map(({ pid }) => String(pid))
    // Some may have ended meanwhile.
    if (pids.length > 0) spawnSync('kill', ['-KILL', ...pids])
  }

  return {
    host: '127.0.0.1',
    port: listenPort,
    username,
    folder,
    privateKey: readFileSync(loginKey, 'utf8'),
    publicKey: readFileSync(`${loginKey}.pub`, 'utf8').trim(),
    log: () => log,
    accepted: () => log.match(/^Accepted (?!key |certificate )/gm)?.length ?? 0,
    children: () => descendants(server.pid!).filter(({ line }) => /^\S*sshd/.test(line)),
    dropConnections,
    async stop() {
      dropConnections()
      server.kill()
      await closed
      remove()
    },
  }
}

/** A new folder that belongs to the account that logs in, and goes with the server. */
export function makeFolder({ folder, username }: Login): string {
  const made = mkdtempSync(join(folder, 'files-'))
  execFileSync('chown', [`${username}:`, made])
  return made
}

/** Of an account of the server's own. */
export function homeOf({ folder }: Pick<SshServer, 'folder'>): string {
  return join(folder, 'home')
}

/** Runs a line in the account's own shell, through OpenSSH's client, and gives what it printed. */
export function runOn({ host, port, username, folder }: SshServer, command: string, keyFile = 'login_ed25519'): string {
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'BatchMode=yes', 'IdentitiesOnly=yes']
  const args = ['-q', '-F', 'none', '-i', join(folder, keyFile), '-p', String(port), `${username}@${host}`, command]
  return execFileSync('ssh', [...options.map((option) => `-o${option}`), ...args], { encoding: 'latin1' })
}

/** Makes a key pair without a passphrase and gives the file of its private half. */
export function makeKey(file: string, ...args: string[]): string {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'test', '-f', file, ...args])
  return file
}

/**
 * A server hands each terminal to the group "tty", which only root may do. Where they do not have that group from the
 * start, as in some containers, an ordinary user's server runs in a namespace that calls his own group so.
 */
function terminalOwner(): string[] {
  const { uid } = userInfo()
  const isGiven = uid === 0 || /^devpts \S+ devpts \S*\bgid=/m.test(readFileSync('/proc/mounts', 'utf8'))
  return isGiven ? [] : ['unshare', '--user', `--map-user=${uid}`, '--map-group=tty']
}

function installAccount(folder: string, shell = '/bin/bash', rule?: string): { name: string; remove: () => void } {
  const name = basename(folder).toLowerCase()
  const file = `/etc/sudoers.d/${name}`
  execFileSync('useradd', ['-m', '-k', '/dev/null', '-d', homeOf({ folder }), '-s', shell, '-p', passwordHash(), name])
  // Without this folder, fish reads every manual page of the machine in the background, long after the test.
  if (shell.endsWith('/fish')) {
    mkdirSync(join(homeOf({ folder }), '.local/share/fish/generated_completions'), { recursive: true })
    execFileSync('chown', ['-R', `${name}:`, homeOf({ folder })])
  }
  if (rule) writeFileSync(file, `USER ALL=(root) ${rule}\n`.replaceAll('USER', name), { mode: 0o440 })
  const remove = (): void => {
    rmSync(file, { force: true })
    execFileSync('userdel', ['--force', name], { stdio: 'ignore' })
  }
  return { name, remove }
}

function passwordHash(): string {
  return execFileSync('openssl', ['passwd', '-6', TEST_PASSWORD], { encoding: 'utf8' }).trim()
}

/** PAM knows a server by the name of its program, in small letters, so the copy gets a service file of its own. */
function installService(folder: string, lines: readonly string[]): { program: string; remove: () => void } {
  const name = basename(folder).toLowerCase()
  const program = join(folder, name)
  const file = `/etc/pam.d/${name}`
  execFileSync('cp', ['/usr/sbin/sshd', program])
  writeFileSync(file, `${lines.join('\n')}\n`)
  return { program, remove: () => rmSync(file, { force: true }) }
}
