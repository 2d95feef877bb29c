import { copyFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { newId } from '#core-model/ids'
import { startServer } from './servers.ts'

const MAIN = join(import.meta.dirname, '../../server/main.ts')

/** Runs the account server in its own process, which can be killed and started again with its data. */
export async function startAccountServerProcess(data: string) {
  const environment = (port: number) => [`VELMARCH_SERVER_PORT=${port}`, `VELMARCH_SERVER_DATA=${data}`]
  const start = (port?: number) => startServer('env', (free) => [...environment(free), process.execPath, MAIN], port)
  let running = await start()
  const { port } = running
  const killAndRestart = async (whileDown = () => {}) => {
    running.process.kill('SIGKILL')
    await running.stop()
    whileDown()
    running = await start(port)
  }
  return {
    url: `http://localhost:${port}`,
    port,
    killAndRestart: () => killAndRestart(),
    /** Backs up the server's current state. Returns the function that restores it. */
    backUp: () => {
      const restore = backUpData(data)
      return () => killAndRestart(restore)
    },
    stop: () => running.stop(),
  }
}

/** Copies the data of a running server. The returned function puts it back, while the server is stopped. */
export function backUpData(data: string): () => void {
  const [file, backup] = [join(data, 'velmarch.db'), join(data, `backup-${newId()}.db`)]
  const database = new DatabaseSync(file)
  database.exec(`VACUUM INTO '${backup}'`)
  database.close()
  return () => {
    copyFileSync(backup, file)
    for (const suffix of ['-wal', '-shm']) rmSync(file + suffix, { force: true })
  }
}
