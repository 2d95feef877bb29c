// npm run bench [name ...]: runs all measurements, or those with the given file or folder names, one after the other.
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const benches = globSync('*/*.bench.ts', { cwd: import.meta.dirname })
  .toSorted()
  .map((file) => ({ file, names: [basename(file, '.bench.ts'), dirname(file)] }))
const wanted = process.argv.slice(2)
const unknown = wanted.filter((name) => !benches.some(({ names }) => names.includes(name)))
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(' or ')} among: ${benches.map(({ names }) => names[0]).join(' ')}`)
  process.exit(1)
}
for (const { file, names } of benches) {
  if (wanted.length > 0 && !wanted.some((name) => names.includes(name))) continue
  console.log(`\n${names[0]}`)
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, file)], { stdio: 'inherit' })
  if (status !== 0) process.exitCode = 1
}
