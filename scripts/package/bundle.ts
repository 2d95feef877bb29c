import { chmodSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { rolldown, type Plugin } from 'rolldown'
import { viteDynamicImportVarsPlugin, viteImportGlobPlugin } from 'rolldown/experimental'

const ROOT = join(import.meta.dirname, '../..')
const VERSION_FILE = join(ROOT, 'packages/core-model/version.ts')

/** Libraries that are not bundled, because they have native code or load their own files at runtime. */
export const LIBRARIES = [
  '@lydell/node-pty',
  '@napi-rs/keyring',
  'dbus-next',
  'serialport',
  'sodium-native',
  'ssh2',
  'x11',
]
/** Matches a file that a module loads from its own folder: a worker, or a script for other programs. */
const NEIGHBOUR = /new URL\('\.\/([\w.-]+)', import\.meta\.url\)/g

/** `version` replaces the one in the source, which all builds share. */
export async function bundleProgram(entry: string, folder: string, version: string): Promise<void> {
  const bundle = await rolldown({
    input: entry,
    platform: 'node',
    external: (id) => LIBRARIES.some((name) => id === name || id.startsWith(`${name}/`)),
    // The last two plugins find translation files, whose paths are computed at runtime.
    plugins: [versioned(version), neighbours, viteDynamicImportVarsPlugin(), viteImportGlobPlugin({ root: ROOT })],
  })
  const { output } = await bundle.write({ dir: folder, format: 'esm', chunkFileNames: '[name]-[hash].js' })
  for (const { type, fileName } of output) if (type === 'asset') chmodSync(join(folder, fileName), 0o755)
  await bundle.close()
}

const versioned = (version: string): Plugin => ({
  name: 'versioned',
  load: (id) => (id === VERSION_FILE ? `export const VERSION = '${version}'` : null),
})

const neighbours: Plugin = {
  name: 'neighbours',
  transform(code, id) {
    if (!NEIGHBOUR.test(code)) return null
    return code.replace(NEIGHBOUR, (_, name: string) => {
      const file = join(dirname(id), name)
      const reference = name.endsWith('.ts')
        ? this.emitFile({ type: 'chunk', id: file })
        : this.emitFile({ type: 'asset', fileName: basename(file), source: readFileSync(file) })
      return `new URL(import.meta.ROLLUP_FILE_URL_${reference})`
    })
  },
}
