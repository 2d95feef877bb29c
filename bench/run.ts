// npm run bench [name ...]: runs the measurements of this folder, or those named, one after the other.
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

const wanted = process.argv.slice(2)
for (const file of readdirSync(import.meta.dirname).toSorted()) {
  const name = file.replace(/\.bench\.ts$/, '')
  if (name === file || (wanted.length > 0 && !wanted.includes(name))) continue
  console.log(`\n${name}`)
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, file)], { stdio: 'inherit' })
  if (status !== 0) process.exitCode = 1
}
