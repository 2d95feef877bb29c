// Builds the window's page if its sources have changed since the last build.
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'

const ROOT = join(import.meta.dirname, '..')
const PAGE = join(ROOT, 'dist/renderer/index.html')
const SOURCES = ['app/renderer', 'packages', 'scripts/licenses.ts', 'vite.config.ts', 'package-lock.json']

export function buildPage(): void {
  const startedAt = new Date()
  if (existsSync(PAGE) && SOURCES.every((path) => newestIn(join(ROOT, path)) < statSync(PAGE).mtimeMs)) return
  // A test runner sets NODE_ENV, which would select the development build of the libraries.
  const env = { ...process.env, NODE_ENV: 'production', NODE_COMPILE_CACHE: 'node_modules/.cache' }
  execFileSync('vite', ['build', '--logLevel', 'warn'], { cwd: ROOT, env, stdio: 'inherit' })
  // Sources that were edited during the build must be newer than the page.
  utimesSync(PAGE, startedAt, startedAt)
}

/**
 * The latest modification time of a file, or of anything in a folder. Includes the folders themselves, which change
 * when files are added or removed.
 */
function newestIn(path: string): number {
  const entries = statSync(path).isDirectory() ? readdirSync(path, { recursive: true, encoding: 'utf8' }) : []
  return Math.max(...['', ...entries].map((entry) => statSync(join(path, entry)).mtimeMs))
}

if (import.meta.main) buildPage()
