// Runs before `npm start`, `npm test` and `npm run server` with the system's Node.js. The arguments are names of lists
// in this folder, with the Debian packages to install; with "server", only the server's libraries are installed. Prints
// which steps take long, and their full output only if they fail.
import { execFile, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

const { npm_node_execpath: node, npm_execpath: npm, npm_config_node_gyp: gyp } = process.env
const read = (file) => existsSync(file) && readFileSync(file, 'utf8')

function run(program, ...args) {
  const { status, error, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8', maxBuffer: Infinity })
  if (status === 0) return
  console.error(`${[program, ...args].join(' ')} failed.\n${stdout ?? ''}${stderr ?? ''}${error ?? ''}`)
  process.exit(1)
}

const lists = process.argv.slice(2)
const needed = lists.flatMap((list) => read(`scripts/${list}.packages`).match(/^[^#\s]+/gm))
// dpkg still lists a removed package as long as its configuration files exist.
const states = needed.length > 0 && spawnSync('dpkg-query', ['-W', '-f=${Package} ${db:Status-Status}\n', ...needed])
const missing = needed.filter((name) => !`\n${states.stdout}`.includes(`\n${name} installed\n`))
if (missing.length > 0) {
  const install = ['install', '--yes', '--no-install-recommends', ...missing]
  if (process.getuid?.() === 0) {
    console.log(`Installing ${missing.join(', ')} …`)
    process.env.DEBIAN_FRONTEND = 'noninteractive'
    const before = services()
    run('apt-get', 'update')
    run('apt-get', ...install)
    // The tests start the servers that they need. Installing a package must not leave its server running on this
    // machine.
    for (const name of services().filter((service) => !before.includes(service))) {
      spawnSync('service', [name, 'stop'])
      run('update-rc.d', name, 'disable')
    }
  } else console.error(`Missing programs. Run: sudo apt-get ${install.join(' ')}`)
}

const lock = read('package-lock.json')
const ours = 'node_modules/.bin/node'
const nodePackage = `node-${process.platform}-${process.arch}`
const all = 'node_modules/.installed-lock.json'
const serverOnly = 'node_modules/.installed-server-lock.json'
const isForServer = lists.includes('server')
if (read(all) !== lock && !(isForServer && read(serverOnly) === lock)) {
  console.log('Installing libraries …')
  // `npm ci` would delete node_modules while somebody else runs a test in this folder.
  const isFirst = !existsSync('node_modules')
  const install = [isFirst ? 'ci' : 'install', '--ignore-scripts', '--loglevel=error']
  if (isForServer) install.push('--workspace=velmarch-server')
  const downloading = isForServer && isFirst && downloadNode()
  // The server has no other optional library.
  if (downloading) install.push('--omit=optional')
  run(node, npm, ...install)
  await downloading
  // The npm of Debian 12 does not link the program of an optional package.
  if (!existsSync(ours)) symlinkSync(`../${nodePackage}/bin/node`, ours)
  if (!isForServer) buildCiphers()
  copyFileSync('package-lock.json', isForServer ? serverOnly : all)
}

/**
 * The server needs only the program of the package. To unpack the rest, headers and manuals, npm takes longer than for
 * all other libraries together.
 */
async function downloadNode() {
  const folder = mkdtempSync(join(tmpdir(), 'node-'))
  const { version, integrity } = JSON.parse(lock).packages[`node_modules/${nodePackage}`]
  const pack = [npm, 'pack', `${nodePackage}@${version}`, `--pack-destination=${folder}`, '--loglevel=error']
  const { stdout } = await promisify(execFile)(node, pack)
  const archive = join(folder, stdout.trim())
  const hash = createHash('sha512').update(readFileSync(archive)).digest('base64')
  if (integrity !== `sha512-${hash}`) throw new Error(`${nodePackage} differs from the one in package-lock.json`)
  mkdirSync(`node_modules/${nodePackage}`, { recursive: true })
  run('tar', '-xzf', archive, `--directory=node_modules/${nodePackage}`, '--strip-components=1', 'package/bin/node')
  rmSync(folder, { recursive: true })
}

/** Without its native part, ssh2 runs at half speed or less. */
function buildCiphers() {
  // It must be compiled for our Node.js version, not for the system's.
  process.env.npm_config_nodedir = dirname(dirname(realpathSync(ours)))
  run(ours, gyp, 'rebuild', '--silent', '--directory=node_modules/ssh2/lib/protocol/crypto', '--real_openssl_major=3')
}

/** The services that start with the system. */
function services() {
  return readdirSync('/etc/rc2.d').flatMap((link) => /^S\d\d(.+)/.exec(link)?.[1] ?? [])
}
