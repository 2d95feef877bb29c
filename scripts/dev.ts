// Runs the application with its page served from source: an edit to a component or a style shows in the open window,
// which keeps its state. An edit to the main process or the core needs a new start. Arguments go to the application.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import react from '@vitejs/plugin-react'
import { createServer } from 'vite'

const host = '127.0.0.1'
const port = Number(process.env['PORT'] ?? 5183)

// Taken before Vite sets its NODE_ENV, which every local shell would inherit.
const env = { ...process.env, VELMARCH_DEV_SERVER: `http://${host}:${port}` }

const server = await createServer({
  configFile: 'vite.config.ts',
  plugins: [react()],
  // Apart from that of the tests, which rebuild theirs at every run.
  cacheDir: '../../node_modules/.vite-dev',
  // The page has a made-up origin, so it cannot work out by itself where its socket is.
  server: { host, port, strictPort: true, ws: { protocol: 'ws', host, clientPort: port } },
})
await server.listen()

const application = spawn(process.execPath, ['app/main/main.ts', ...process.argv.slice(2)], {
  env,
  stdio: 'inherit',
})
process.once('exit', () => application.kill())
await once(application, 'exit')
await server.close()
process.exitCode = application.exitCode ?? 1
