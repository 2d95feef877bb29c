import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content, { mode: 0o600 })
  }
}

/** What OpenSSH's own client uses for a host name: the values of each keyword in lower case. */
export function askSsh(configFile: string, name: string): Partial<Record<string, string[]>> {
  const output = execFileSync('ssh', ['-GT', '-F', configFile, name], { encoding: 'utf8' })
  const settings: ReturnType<typeof askSsh> = {}
  for (const [, keyword, value] of output.matchAll(/^(\S+) (.*)$/gm)) (settings[keyword!] ??= []).push(value!)
  return settings
}
