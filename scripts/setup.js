// Runs before `npm start` and `npm test`, on the machine's own Node. Arguments: the lists of Debian
// packages to see to, by their names in this folder.
import { execFileSync, spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync, realpathSync } from 'node:fs'
import { dirname } from 'node:path'

const { npm_node_execpath: node, npm_execpath: npm, npm_config_node_gyp: gyp } = process.env
const run = (program, ...args) => execFileSync(program, args, { stdio: 'inherit' })
const read = (file) => existsSync(file) && readFileSync(file, 'utf8')

const needed = process.argv.slice(2).flatMap((list) => read(`scripts/${list}.packages`).match(/^[^#\s]+/gm))
// A package that was removed is still known to dpkg, as long as its configuration lies about.
const isInstalled = (name) => /^Status: .* installed$/m.test(spawnSync('dpkg', ['-s', name]).stdout)
const missing = needed.filter((name) => !isInstalled(name))
if (missing.length > 0) {
  const install = `apt-get install --yes --no-install-recommends ${missing.join(' ')}`
  if (process.getuid?.() === 0) run('sh', '-c', `apt-get update && DEBIAN_FRONTEND=noninteractive ${install}`)
  else console.error(`Missing programs. Run: sudo ${install}`)
}

const installed = 'node_modules/.installed-lock.json'
if (read(installed) !== read('package-lock.json')) {
  // Not always 'ci': it empties node_modules under whoever runs a test in this folder.
  run(node, npm, existsSync('node_modules') ? 'install' : 'ci', '--ignore-scripts', '--loglevel=error')
  // Without its native part ssh2 runs at half its speed or less. It must fit our Node, not the machine's.
  const ours = realpathSync('node_modules/.bin/node')
  process.env.npm_config_nodedir = dirname(dirname(ours))
  run(ours, gyp, 'rebuild', '--silent', '--directory=node_modules/ssh2/lib/protocol/crypto', '--real_openssl_major=3')
  copyFileSync('package-lock.json', installed)
}
