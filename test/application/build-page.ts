import { execFileSync } from 'node:child_process'

/** As `npm start` builds it. */
export default function buildPage(): void {
  // Under a test runner's NODE_ENV the page would get the development build of its libraries.
  execFileSync('vite', ['build', '--logLevel', 'error'], { env: { ...process.env, NODE_ENV: 'production' } })
}
