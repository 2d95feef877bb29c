import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin } from 'vite'

interface LockedPackage {
  /** Missing in our own packages. */
  version?: string
  license?: string | string[]
  dev?: boolean
}

const ROOT = join(import.meta.dirname, '..')
const MODULE = 'virtual:licenses'
/** The group for packages that name no licence but include its text. */
const OTHERS = 'Other licences'

/** Provides the licences of all installed packages to the page, so that no list has to be maintained by hand. */
export function licenses(): Plugin {
  return {
    name: 'licenses',
    resolveId: { filter: { id: new RegExp(`^${MODULE}$`) }, handler: () => `\0${MODULE}` },
    load: {
      filter: { id: new RegExp(`^\0${MODULE}$`) },
      handler: () => `export default ${JSON.stringify(licenseGroups())}`,
    },
  }
}

export function licenseGroups() {
  const lock: { packages: Record<string, LockedPackage> } = JSON.parse(
    readFileSync(join(ROOT, 'package-lock.json'), 'utf8'),
  )
  const installed = Object.entries(lock.packages)
    .filter(([folder, { version, dev }]) => version && !dev && existsSync(join(ROOT, folder)))
    .map(([folder, { version, license = OTHERS }]) => ({
      name: `${folder.split('node_modules/').at(-1)} ${version}`,
      license: [license]
        .flat()
        .join(' OR ')
        .replace(/^SEE LICENSE IN .*/, OTHERS),
      texts: licenseTexts(join(ROOT, folder)),
    }))
  return [...Map.groupBy(installed, ({ license }) => license)]
    .toSorted(([a], [b]) => a.localeCompare(b))
    .map(([title, members]) => ({
      title,
      packages: members.map(({ name }) => name),
      // Each copyright notice must be included, so only identical texts are merged.
      text: [...new Set(members.flatMap(({ texts }) => texts))].join('\n\n\n'),
    }))
}

function licenseTexts(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && /^(?:licen[cs]e|copying|notice)/i.test(entry.name))
    .map(({ name }) => readFileSync(join(folder, name), 'utf8').trim())
}
