// Builds the window's page where something that it is made of has changed since the last time.
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'

const ROOT = join(import.meta.dirname, '..')
const PAGE = join(ROOT, 'dist/renderer/index.html')
const SOURCES = ['app/renderer', 'packages', 'scripts/licenses.ts', 'vite.config.ts', 'package-lock.json']

export function buildPage(): void {
  const startedAt = new Date()
  if (existsSync(PAGE) && SOURCES.every((path) => newestIn(join(ROOT, path)) < statSync(PAGE).mtimeMs)) return
  // Under a test runner's NODE_ENV the page would get the development build of its libraries.
  const env = { ...process.env, NODE_ENV: 'production', NODE_COMPILE_CACHE: 'node_modules/.cache' }
  execFileSync('vite', ['build', '--logLevel', 'warn'], { cwd: ROOT, env, stdio: 'inherit' })
  // An edit that was made meanwhile is newer than the page.
  utimesSync(PAGE, startedAt, startedAt)
}

/** When the file, or anything in the folder, last changed. A folder itself changes with each name that comes or goes. */
function newestIn(path: string): number {
  const entries = statSync(path).isDirectory() ? readdirSync(path, { recursive: true, encoding: 'utf8' }) : []
  return Math.max(...['', ...entries].map((entry) => statSync(join(path, entry)).mtimeMs))
}

if (import.meta.main) buildPage()
