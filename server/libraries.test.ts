import { readFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

// On a developer's machine the application's libraries are there as well, so a missing one shows only on a bare server.
test('the server imports no library that is not installed with it', () => {
  const read = (path: string) => readFileSync(fileURLToPath(new URL(path, import.meta.url)), 'utf8')
  const { dependencies } = JSON.parse(read('libraries/package.json')) as { dependencies: Record<string, string> }
  const seen = new Set<string>()
  const imported = new Set<string>()
  function follow(file: string): void {
    if (seen.has(file)) return
    seen.add(file)
    const source = readFileSync(fileURLToPath(file), 'utf8').replace(TYPE_IMPORT, '')
    for (const [, name] of source.matchAll(/(?:\bfrom |\bimport(?: |\())'([^']+)'/g)) {
      if (/^[.#]/.test(name!)) follow(resolved(name!, file))
      else if (!isBuiltin(name!)) imported.add(/^(?:@[^/]+\/)?[^/]+/.exec(name!)![0])
    }
  }
  follow(new URL('main.ts', import.meta.url).href)
  expect(imported.size).toBeGreaterThan(5)
  expect([...imported].filter((name) => !(name in dependencies))).toEqual([])
})

const TYPE_IMPORT = /^(?:import|export) type [^']*'[^']*'/gm

function resolved(name: string, from: string): string {
  if (name.startsWith('.')) return new URL(name, from).href
  const [, path] = /^#(.*)/.exec(name)!
  return new URL(`../${path!.startsWith('core/') ? '' : 'packages/'}${path}.ts`, import.meta.url).href
}
