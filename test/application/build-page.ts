import { execFileSync } from 'node:child_process'

/** As `npm start` builds it. */
export default function buildPage(): void {
  // Under a test runner's NODE_ENV the page would get the development build of its libraries.
  const env = { ...process.env, NODE_ENV: 'production', NODE_COMPILE_CACHE: 'node_modules/.cache' }
  execFileSync('vite', ['build', '--logLevel', 'error'], { env })
}
