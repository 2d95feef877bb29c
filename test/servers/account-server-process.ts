import { join } from 'node:path'
import { startServer } from './servers.ts'

const MAIN = join(import.meta.dirname, '../../server/main.ts')

/** Runs the account server in its own process, which can be killed and started again with its data. */
export async function startAccountServerProcess(data: string) {
  const environment = (port: number) => [`VELMARCH_SERVER_PORT=${port}`, `VELMARCH_SERVER_DATA=${data}`]
  const start = (port?: number) => startServer('env', (free) => [...environment(free), process.execPath, MAIN], port)
  let running = await start()
  const { port } = running
  return {
    url: `http://localhost:${port}`,
    port,
    killAndRestart: async () => {
      running.process.kill('SIGKILL')
      await running.stop()
      running = await start(port)
    },
    stop: () => running.stop(),
  }
}
