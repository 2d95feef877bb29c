import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { basename, join } from 'node:path'
import { descendants, type Process } from './processes.ts'
import { freePort } from './servers.ts'

/** Of the test user, who exists only where tests run as root. */
export const TEST_PASSWORD = 'velmarch test'
const TEST_USER = 'velmarch-test'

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
  stop: () => Promise<void>
}

export interface SshServerOptions {
  /** Further lines of sshd_config. They hold over the ones set here. */
  config?: readonly string[]
  /** A free one by default. */
  port?: number
  /** The lines of a PAM service of the server's own: passwords and codes are then asked by keyboard-interactive. */
  pam?: readonly string[]
}

/** OpenSSH's server on a free port of 127.0.0.1, for logins with `privateKey` or, as root, with a password. */
export async function startSshServer({ config = [], port, pam }: SshServerOptions = {}): Promise<SshServer> {
  const isRoot = process.getuid?.() === 0
  const username = isRoot ? testUser() : userInfo().username
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-sshd-'))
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
    'Subsystem sftp internal-sftp',
  ]
  const configFile = join(folder, 'sshd_config')
  writeFileSync(configFile, `${lines.join('\n')}\n`)

  const server = spawn(service?.program ?? '/usr/sbin/sshd', ['-D', '-e', '-f', configFile])
  const closed = new Promise<void>((resolve) => server.once('close', () => resolve()))
  let log = ''
  await new Promise<void>((resolve, reject) => {
    server.stderr.on('data', (chunk) => {
      log += String(chunk)
      if (log.includes('Server listening')) resolve()
    })
    void closed.then(() => reject(new Error(`sshd did not start: ${log}`)))
  })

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
    async stop() {
      server.kill()
      await closed
      service?.remove()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** Makes a key pair without a passphrase and gives the file of its private half. */
export function makeKey(file: string, ...args: string[]): string {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'test', '-f', file, ...args])
  return file
}

/** An ordinary account of its own, made once and kept. */
function testUser(): string {
  const exists = (): boolean => spawnSync('id', [TEST_USER]).status === 0
  if (exists()) return TEST_USER
  const hash = execFileSync('openssl', ['passwd', '-6', TEST_PASSWORD], { encoding: 'utf8' }).trim()
  const { status, stderr } = spawnSync('useradd', ['-m', '-s', '/bin/bash', '-p', hash, TEST_USER], {
    encoding: 'utf8',
  })
  // Another run may have been faster.
  if (status !== 0 && !exists()) throw new Error(`useradd: ${stderr}`)
  return TEST_USER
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
