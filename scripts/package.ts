// Makes a Debian package of the application, with its own Node.js: dist/velmarch_<version>_<architecture>.deb
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { VERSION } from '#core-model/version'
import { BRAND_MARK_SVG } from '../app/renderer/kit/display/brand-mark.ts'
import { licenseGroups } from './licenses.ts'
import { MAIN_FLAGS } from './node-flags.ts'
import { bundleProgram, LIBRARIES } from './package/bundle.ts'
import { copyLibraries } from './package/libraries.ts'

const ROOT = join(import.meta.dirname, '..')
const STAGE = join(ROOT, 'dist/package')
const HOME = '/usr/lib/velmarch'
// Each build is newer than the one before, or it would not be installed over that.
const version = `${VERSION}+${new Date().toISOString().replaceAll(/\D/g, '').slice(0, 14)}`
/**
 * Names the resource folder in Node's terms, such as linux-x64, while the package itself needs
 * Debian's name, amd64.
 */
const platform = `${process.platform}-${process.arch}`
const architecture = { x64: 'amd64', arm64: 'arm64' }[process.arch as string]
// Stops before the stage is cleared, so an unsupported computer leaves an earlier build as it was.
if (process.platform !== 'linux' || !architecture) throw new Error(`No package for ${platform}`)

/**
 * `join` keeps a path with a leading slash inside the stage: '/usr/bin' becomes
 * dist/package/usr/bin. `resolve` would return the real /usr/bin.
 */
const staged = (path: string) => join(STAGE, path)
/**
 * The mode takes effect only when the file is created, which holds because the stage starts empty.
 */
const put = (path: string, text: string, mode = 0o644) => {
  mkdirSync(dirname(staged(path)), { recursive: true })
  writeFileSync(staged(path), text, { mode })
}
const copy = (from: string, to: string) => cpSync(join(ROOT, from), staged(to), { recursive: true, dereference: true })

// Otherwise files of an earlier build that no longer exist in the sources would be packed again.
rmSync(STAGE, { recursive: true, force: true })
// Must precede every write. Under a umask of 077, a file asked for as 644 would become 600, and
// other users could not read the installed program.
process.umask(0o022)

await Promise.all([
  bundleProgram(join(ROOT, 'app/main/main.ts'), staged(`${HOME}/app/main`), version),
  bundleProgram(join(ROOT, 'core/main.ts'), staged(`${HOME}/core`), version),
])
// The same list that bundleProgram leaves out of the bundles. Their imports are resolved at
// runtime from this folder, which lies above both app/main and core.
copyLibraries(LIBRARIES, join(ROOT, 'node_modules'), staged(`${HOME}/node_modules`))
// `type: 'module'` makes Node.js read the bundled .js files as ES modules.
put(`${HOME}/package.json`, JSON.stringify({ name: 'velmarch', version, type: 'module' }))

// The page is not built here, so dist/renderer must already exist; the copy fails without it.
copy('dist/renderer', `${HOME}/dist/renderer`)
copy('packages/cli/tool', `${HOME}/packages/cli/tool`)
// Carries the same long version as the bundles, not the shorter one in the source.
put(`${HOME}/packages/core-model/version.ts`, `export const VERSION = '${version}'\n`)
copy('packages/cli/link/endpoint.js', `${HOME}/packages/cli/link/endpoint.js`)
copy('resources/cli/velmarch-cli', `${HOME}/resources/cli/velmarch-cli`)
const core = `resources/bin/${platform}/velmarch-core`
// The script names the source file, but the bundle's entry is main.js.
put(`${HOME}/${core}`, readFileSync(join(ROOT, core), 'utf8').replaceAll('core/main.ts', 'core/main.js'), 0o755)

// Ships the Node.js that runs this build, which therefore matches the architecture checked above.
cpSync(process.execPath, staged(`${HOME}/bin/node`), { dereference: true })
// A running version loads many of its files only when they are needed, so an update must not take them away: each is
// started from a copy of its own, made of hard links.
put(
  `${HOME}/velmarch`,
  `#!/bin/sh
home=$(dirname "$(readlink -f "$0")")
version=$(readlink -e "$home/current") || version=$home
exec "$version/bin/node" ${MAIN_FLAGS.join(' ')} "$version/app/main/main.js" "$@"
`,
  0o755,
)
// The order matters. The new copy is complete before `current` is switched to it by a rename, so a
// start finds either the old version or the new one. Old copies go last, and only if no running
// process has its executable in them.
put(
  '/DEBIAN/postinst',
  `#!/bin/sh
set -e
[ "$1" = configure ] || exit 0
home=$DPKG_ROOT${HOME}
mkdir -p "$home/versions"
new=$(mktemp -d "$home/versions/XXXXXXXX")
chmod 755 "$new"
for part in "$home"/*; do
  case $part in "$home/versions" | "$home/current") ;; *) cp -al "$part" "$new" ;; esac
done
ln -s "versions/$(basename "$new")" "$home/next"
mv -T "$home/next" "$home/current"
for old in "$home"/versions/*; do
  [ "$old" = "$new" ] || ls -l /proc/[0-9]*/exe 2>/dev/null | grep -qF " $old/" || rm -rf "$old"
done
`,
  0o755,
)
// dpkg does not know the files that postinst made, so they are deleted here. During an upgrade the
// argument is not `remove`, and running versions keep their files.
put(
  '/DEBIAN/prerm',
  `#!/bin/sh
set -e
[ "$1" != remove ] || rm -rf "$DPKG_ROOT${HOME}/current" "$DPKG_ROOT${HOME}/versions"
`,
  0o755,
)
mkdirSync(staged('/usr/bin'), { recursive: true })
// Relative, so the link also holds under another root. The launcher resolves it with `readlink -f`
// to find its real folder.
symlinkSync('../lib/velmarch/velmarch', staged('/usr/bin/velmarch'))
symlinkSync('../lib/velmarch/resources/cli/velmarch-cli', staged('/usr/bin/velmarch-cli'))

put('/usr/share/icons/hicolor/scalable/apps/velmarch.svg', BRAND_MARK_SVG)
put(
  '/usr/share/applications/velmarch.desktop',
  `[Desktop Entry]
Type=Application
Name=Velmarch
Comment=Terminals, files and keys of remote machines
Comment[de]=Terminals, Dateien und Schlüssel entfernter Rechner
Comment[es]=Terminales, archivos y claves de máquinas remotas
Comment[fr]=Terminaux, fichiers et clés de machines distantes
Comment[ja]=リモートマシンのターミナル、ファイル、鍵
Comment[pt_BR]=Terminais, arquivos e chaves de máquinas remotas
Exec=velmarch
Icon=velmarch
Categories=Network;RemoteAccess;
Keywords=ssh;sftp;telnet;terminal;
StartupWMClass=velmarch
`,
)
// Under Wayland, the browser calls our windows by this name. Desktops take their title and icon from the entry.
put(
  '/usr/share/applications/chrome-velmarch.invalid__-Default.desktop',
  `[Desktop Entry]
Type=Application
Name=Velmarch
Exec=velmarch
Icon=velmarch
NoDisplay=true
`,
)
const notices = licenseGroups().map(({ title, packages, text }) => `${title}\n\n${packages.join(', ')}\n\n${text}`)
copy('docs', '/usr/share/doc/velmarch')
// The last file under usr. The checksums are taken next, so anything added to usr must be written
// before them.
put('/usr/share/doc/velmarch/copyright', notices.join('\n\n\n'))

// With these, `debsums` finds damaged files.
put(
  '/DEBIAN/md5sums',
  execFileSync('sh', ['-c', 'find usr -type f -exec md5sum {} +'], { cwd: STAGE, encoding: 'utf8' }),
)

/**
 * `du` prints the size before the path: '183204', a tab and the path give 183204. Measured once
 * all but the control file is in place.
 */
const kilobytes = Number(/^\d+/.exec(execFileSync('du', ['-sk', STAGE], { encoding: 'utf8' })))
put(
  '/DEBIAN/control',
  `Package: velmarch
Version: ${version}
Architecture: ${architecture}
Maintainer: Velmarch
Installed-Size: ${kilobytes}
Section: net
Priority: optional
Depends: chromium (>= 140) | google-chrome-stable | microsoft-edge-stable | brave-browser, libatomic1, libc6, libstdc++6, xdg-utils, zenity
Recommends: mosh, openssh-client, wl-clipboard
Description: Terminals, files and keys of remote machines
 Encrypted vaults hold hosts, keys and snippets; from them Velmarch opens
 terminals, moves files, forwards ports and runs commands on many hosts.
`,
)
/**
 * Named without the build's time, so a new build of the same VERSION replaces the file. The full
 * version is in the control file.
 */
const file = join(ROOT, `dist/velmarch_${VERSION}_${architecture}.deb`)
// Makes root the owner of all packed files, though an ordinary user may run the build.
execFileSync('dpkg-deb', ['--root-owner-group', '-Zxz', '-z6', '--build', STAGE, file], { stdio: 'inherit' })
console.log(`${file}: ${Math.round(statSync(file).size / 1e6)} MB`)
