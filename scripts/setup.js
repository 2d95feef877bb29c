// Runs before `npm start` and `npm test`, on the machine's own Node. Arguments: the lists of Debian
// packages to see to, by their names in this folder. It says what takes long, and all of it only if that fails.
import { spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync, readdirSync, realpathSync } from 'node:fs'
import { dirname } from 'node:path'

const { npm_node_execpath: node, npm_execpath: npm, npm_config_node_gyp: gyp } = process.env
const read = (file) => existsSync(file) && readFileSync(file, 'utf8')

function run(program, ...args) {
  const { status, error, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8', maxBuffer: Infinity })
  if (status === 0) return
  console.error(`${[program, ...args].join(' ')} failed.\n${stdout ?? ''}${stderr ?? ''}${error ?? ''}`)
  process.exit(1)
}

const needed = process.argv.slice(2).flatMap((list) => read(`scripts/${list}.packages`).match(/^[^#\s]+/gm))
// A package that was removed is still known to dpkg, as long as its configuration lies about.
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
    // The tests start the servers that they need. Nobody asked for one that runs on this machine from now on.
    for (const name of services().filter((service) => !before.includes(service))) {
      spawnSync('service', [name, 'stop'])
      run('update-rc.d', name, 'disable')
    }
  } else console.error(`Missing programs. Run: sudo apt-get ${install.join(' ')}`)
}

const installed = 'node_modules/.installed-lock.json'
if (read(installed) !== read('package-lock.json')) {
  console.log('Installing libraries …')
  // Not always 'ci': it empties node_modules under whoever runs a test in this folder.
  run(node, npm, existsSync('node_modules') ? 'install' : 'ci', '--ignore-scripts', '--loglevel=error')
  // Without its native part ssh2 runs at half its speed or less. It must fit our Node, not the machine's.
  const ours = realpathSync('node_modules/.bin/node')
  process.env.npm_config_nodedir = dirname(dirname(ours))
  run(ours, gyp, 'rebuild', '--silent', '--directory=node_modules/ssh2/lib/protocol/crypto', '--real_openssl_major=3')
  copyFileSync('package-lock.json', installed)
}

/** Those that start with the machine. */
function services() {
  return readdirSync('/etc/rc2.d').flatMap((link) => /^S\d\d(.+)/.exec(link)?.[1] ?? [])
}
