// Runs before `npm start`, `npm test` and `npm run server` with the system's Node.js. The arguments are names of lists
// in this folder, with the Debian packages to install; with "server", only the server's libraries are installed. Prints
// which steps take long, and their full output only if they fail.
import { spawnSync } from 'node:child_process'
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

const { npm_node_execpath: node, npm_execpath: npm } = process.env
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
  } else {
    const advice = `Missing programs. Run: sudo apt-get ${install.join(' ')}`
    console.error(advice)
    // What fails without them does not name them.
    process.on('exit', (code) => code !== 0 && console.error(advice))
  }
}

const lock = read('package-lock.json')
const ours = 'node_modules/.bin/node'
const nodePackage = `node-${process.platform}-${process.arch}`
const all = 'node_modules/.installed-lock.json'
const serverOnly = 'node_modules/.installed-server-lock.json'
const isForServer = lists.includes('server')
if (read(all) !== lock && !(isForServer && read(serverOnly) === lock)) {
  console.log('Installing libraries …')
  // npm leaves out libraries that are too new for the Node.js that runs it, and Debian 12 has an old one.
  const folder = existsSync(ours) ? undefined : downloadNode()
  const program = folder ? join(folder, 'package/bin/node') : ours
  // `npm ci` would delete node_modules while somebody else runs a test in this folder.
  const isFirst = !existsSync('node_modules')
  const install = [isFirst ? 'ci' : 'install', '--ignore-scripts', '--loglevel=error']
  if (isForServer) install.push('--workspace=velmarch-server')
  // The server has no other optional library, and npm takes longer to unpack the headers and manuals of Node.js than
  // for all its libraries together.
  const isNodeOnly = isForServer && isFirst
  if (isNodeOnly) install.push('--omit=optional')
  run(program, '--no-deprecation', npm, ...install)
  if (isNodeOnly) {
    mkdirSync(`node_modules/${nodePackage}/bin`, { recursive: true })
    copyFileSync(program, `node_modules/${nodePackage}/bin/node`)
  }
  if (folder) rmSync(folder, { recursive: true })
  // The npm of Debian 12 does not link the program of an optional package.
  if (!existsSync(ours)) symlinkSync(`../${nodePackage}/bin/node`, ours)
  if (!isForServer) buildCiphers()
  copyFileSync('package-lock.json', isForServer ? serverOnly : all)
}

/** Returns the temporary folder with the program, `package/bin/node`. */
function downloadNode() {
  const folder = mkdtempSync(join(tmpdir(), 'node-'))
  const { version, integrity } = JSON.parse(lock).packages[`node_modules/${nodePackage}`]
  run(node, npm, 'pack', `${nodePackage}@${version}`, `--pack-destination=${folder}`, '--loglevel=error')
  const archive = join(folder, readdirSync(folder)[0])
  const hash = createHash('sha512').update(readFileSync(archive)).digest('base64')
  if (integrity !== `sha512-${hash}`) throw new Error(`${nodePackage} differs from the one in package-lock.json`)
  run('tar', '-xzf', archive, `--directory=${folder}`, 'package/bin/node')
  return folder
}

/** Without its native part, ssh2 runs at half speed or less. */
function buildCiphers() {
  // It must be compiled for our Node.js version, not for the system's. The makefile allows no blank in the path of this
  // folder, so it goes by another name.
  const folder = mkdtempSync(join(tmpdir(), 'node-'))
  process.env.npm_config_nodedir = join(folder, 'node')
  symlinkSync(dirname(dirname(realpathSync(ours))), process.env.npm_config_nodedir)
  // Debian's own node-gyp would also link the system's Node.js, and the core would crash.
  const gyp = 'node_modules/node-gyp/bin/node-gyp.js'
  run(ours, gyp, 'rebuild', '--silent', '--directory=node_modules/ssh2/lib/protocol/crypto', '--real_openssl_major=3')
  rmSync(folder, { recursive: true })
}

/** The services that start with the system. */
function services() {
  return readdirSync('/etc/rc2.d').flatMap((link) => /^S\d\d(.+)/.exec(link)?.[1] ?? [])
}
