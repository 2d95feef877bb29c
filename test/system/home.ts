import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Gives the tests an empty home folder. Local shells would else read the person's own files, which can print anything,
 * or wait a minute for a lock that a killed shell has left.
 */
export default function useEmptyHome(): () => void {
  const home = mkdtempSync(join(tmpdir(), 'velmarch-home-'))
  // Without this file, zsh asks a new user how to create it.
  writeFileSync(join(home, '.zshrc'), '')
  // Without this folder, fish reads all manual pages of the machine in the background.
  mkdirSync(join(home, '.local/share/fish/generated_completions'), { recursive: true })
  process.env['HOME'] = home
  // The keys of the person's agent would log in where a test expects a question.
  delete process.env['SSH_AUTH_SOCK']
  return () => rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
