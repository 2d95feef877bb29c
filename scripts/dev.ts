// Runs the application with its page served from source: changes to a component or a style appear in the open window,
// which keeps its state. Changes to the main process or the core need a restart. Arguments are passed to the
// application.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import react from '@vitejs/plugin-react'
import { createServer } from 'vite'
import { MAIN_FLAGS } from './node-flags.ts'

const host = '127.0.0.1'
const port = Number(process.env['PORT'] ?? 5183)

// Copied before Vite sets NODE_ENV, which every local shell would inherit.
const env = { ...process.env, VELMARCH_DEV_SERVER: `http://${host}:${port}` }

const server = await createServer({
  configFile: 'vite.config.ts',
  plugins: [react()],
  // Separate from the cache of the tests, which is rebuilt for each run.
  cacheDir: '../../node_modules/.vite-dev',
  // The page has a made-up origin, from which Vite's client cannot derive the address of its WebSocket.
  server: { host, port, strictPort: true, ws: { protocol: 'ws', host, clientPort: port } },
})
await server.listen()

const application = spawn(process.execPath, [...MAIN_FLAGS, 'app/main/main.ts', ...process.argv.slice(2)], {
  env,
  stdio: 'inherit',
})
process.once('exit', () => application.kill())
await once(application, 'exit')
await server.close()
process.exitCode = application.exitCode ?? 1
