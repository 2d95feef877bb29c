import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { stop } from './private-desktop.ts'

const SHELL = new URL('../../app/desktop/chromium-shell.ts', import.meta.url).href

/**
 * Writes a program that uses the desktop layer to the home folder of the private desktop. Its lines can use `shell`,
 * `start()`, `open()` and `say(value)`. Errors are printed as their message.
 */
export function writeProgram(lines: string): string {
  const folder = mkdtempSync(join(process.env['HOME']!, 'program-'))
  writeFileSync(join(folder, 'index.html'), '<title>Notes</title>')
  writeFileSync(
    join(folder, 'main.mjs'),
    `import { createShell } from '${SHELL}'
const here = import.meta.dirname
const shell = createShell({ name: 'notes', userData: here + '/data', resources: here })
const start = (more) => shell.start({ pageRoot: here, entry: 'index.html', bridgeScript: '() => {}', policy: '', allowedPermissions: [], ...more })
const open = () => shell.createWindow({ min: { width: 99, height: 99 }, title: '', chrome: 'system', background: '#000000', query: {} })
const say = (value) => console.log(JSON.stringify(value))
try { ${lines} } catch (error) { say(error.message); shell.exit(1) }`,
  )
  return join(folder, 'main.mjs')
}

export function startProgram(file: string, env: NodeJS.ProcessEnv = {}, ...args: string[]) {
  const child = spawn(process.execPath, [file, ...args], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  onTestFinished(() => stop(child))
  let output = ''
  child.stdout.on('data', (data: Buffer) => (output += data.toString()))
  const said = (): unknown[] =>
    output
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line))
  return { child, said, ended: once(child, 'close').then(([status]) => ({ status, said: said() })) }
}

/** Runs these lines in a separate process, and returns what they said. */
export async function outputOfLines(lines: string, env?: NodeJS.ProcessEnv): Promise<unknown[]> {
  return (await startProgram(writeProgram(`${lines}; shell.quit()`), env).ended).said
}
