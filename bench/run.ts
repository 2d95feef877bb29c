// npm run bench [name ...]: runs all measurements, or those with the given file or folder names, one after the other.
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const wanted = process.argv.slice(2)
for (const file of globSync('*/*.bench.ts', { cwd: import.meta.dirname }).toSorted()) {
  const name = basename(file, '.bench.ts')
  if (wanted.length > 0 && !wanted.includes(name) && !wanted.includes(dirname(file))) continue
  console.log(`\n${name}`)
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, file)], { stdio: 'inherit' })
  if (status !== 0) process.exitCode = 1
}
