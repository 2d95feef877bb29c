import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { basename, join } from 'node:path'
import { descendants, type Process } from '../system/processes.ts'
import { freePort } from './servers.ts'

/** The password of the accounts that servers get when tests run as root. */
export const TEST_PASSWORD = 'velmarch test'

/** Makes it impossible to start an SFTP server, as on many routers. */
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
  /** The server's temporary files, with its host keys and whatever a test adds. */
  folder: string
  /** An OpenSSH private key that can log in, and its public key. */
  privateKey: string
  publicKey: string
  /** The server's log so far. */
  log: () => string
  /** The number of successful logins so far. */
  accepted: () => number
  /** The processes of its current connections. */
  children: () => Process[]
  /** Drops every connection without closing it properly. New ones are still accepted. */
  dropConnections: () => void
  stop: () => Promise<void>
}

export type Login = Pick<SshServer, 'host' | 'port' | 'username' | 'folder' | 'privateKey'>

export interface SshServerOptions {
  /** More lines for sshd_config. They take precedence over the default ones. */
  config?: readonly string[]
  /** A free port by default. */
  port?: number
  /** The lines of a PAM service for this server: it then asks for passwords and codes with keyboard-interactive. */
  pam?: readonly string[]
  /** The command of the SFTP subsystem; false for none. */
  sftp?: string | false
  /** Uses the account of this server instead of creating one, and accepts its key, too. */
  sharedWith?: Pick<SshServer, 'username' | 'publicKey'>
  /** What the server's account may run with sudo. "USER" is replaced by its name. Needs root. */
  sudo?: string
  /** The login shell of the server's account. Needs root. */
  shell?: string
}

/**
 * Runs OpenSSH's server on a free local port. As root, it creates an account with a password, an empty home folder and
 * its own tmux, and deletes all of them at the end. For other users, it logs in to their own account, with `privateKey`
 * only.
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
  const publicKey = readFileSync(`${loginKey}.pub`, 'utf8').trim()
  writeFileSync(join(folder, 'authorized_keys'), `${publicKey}\n${sharedWith?.publicKey ?? ''}\n`)
  // The server's account has to read the keys, too.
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
    'LogLevel VERBOSE',
    'PrintMotd no',
    // Tests must not write to the home folder of the person who runs them, and fish leaves nothing in /tmp.
    `SetEnv HOME=${home} TMUX_TMPDIR=${home} XDG_RUNTIME_DIR=${home}`,
    ...(sftp ? [`Subsystem sftp ${sftp}`] : []),
  ]
  const configFile = join(folder, 'sshd_config')
  writeFileSync(configFile, `${lines.join('\n')}\n`)

  const remove = (): void => {
    service?.remove()
    account?.remove()
    // Only root could delete the contents of a folder that a test has made read-only.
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
    publicKey,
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

/** Creates a folder that belongs to the account that logs in. Deleted with the server. */
export function makeFolder({ folder, username }: Login): string {
  const made = mkdtempSync(join(folder, 'files-'))
  execFileSync('chown', [`${username}:`, made])
  return made
}

/** The home folder of the server's own account. */
export function homeOf({ folder }: Pick<SshServer, 'folder'>): string {
  return join(folder, 'home')
}

/** Runs a command in the account's shell through OpenSSH's client, and returns its output. */
export function runOn({ host, port, username, folder }: SshServer, command: string, keyFile = 'login_ed25519'): string {
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'BatchMode=yes', 'IdentitiesOnly=yes']
  const args = ['-q', '-F', 'none', '-i', join(folder, keyFile), '-p', String(port), `${username}@${host}`, command]
  return execFileSync('ssh', [...options.map((option) => `-o${option}`), ...args], { encoding: 'latin1' })
}

/** Creates a key pair without a passphrase, and returns the path of the private key. */
export function makeKey(file: string, ...args: string[]): string {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'test', '-f', file, ...args])
  return file
}

/**
 * sshd gives each terminal to the group "tty", which only root may do. If terminals do not belong to that group
 * initially, as in some containers, an ordinary user's server runs in a namespace where the user's own group is called
 * "tty".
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
  // Without this folder, fish reads all manual pages of the machine in the background, long after the test.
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

/**
 * PAM identifies a server by the lower-case name of its program, so a copy with another name gets its own service file.
 */
function installService(folder: string, lines: readonly string[]): { program: string; remove: () => void } {
  const name = basename(folder).toLowerCase()
  const program = join(folder, name)
  const file = `/etc/pam.d/${name}`
  execFileSync('cp', ['/usr/sbin/sshd', program])
  writeFileSync(file, `${lines.join('\n')}\n`)
  return { program, remove: () => rmSync(file, { force: true }) }
}
