import { execFileSync, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream'

/**
 * Creates a connection to a local port through a virtual cable that can be unplugged. Needs root. The far end is in a
 * network namespace, where the same port is open at `address`. The cable disappears with the last process in there.
 */
export async function startLink(port: number, folder: string) {
  // This range is reserved for network tests.
  const net = `198.18.${randomInt(256)}`
  const [near, far, address] = [`velmarch${process.pid}`, 'far', `${net}.2`]
  // The connection out of the namespace is a Unix socket, so no port is open on this side.
  const path = join(folder, 'link')
  const back = createServer((socket) => pipeline(socket, connect(port, '127.0.0.1'), socket, () => {})).listen(path)
  const listen = `TCP-LISTEN:${port},fork,nodelay`
  const relay = spawn('unshare', ['-n', 'socat', '-d', '-d', listen, `UNIX-CONNECT:${path}`], { detached: true })
  // The relay prints its first line from inside the namespace.
  await once(relay.stderr, 'data')
  const here = (command: string) => execFileSync('ip', command.split(' '))
  const there = (command: string) => execFileSync('nsenter', ['-n', '-t', `${relay.pid}`, 'ip', ...command.split(' ')])
  here(`link add ${near} type veth peer name ${far} netns ${relay.pid}`)
  here(`address add ${net}.1/30 dev ${near}`)
  there(`address add ${address}/30 dev ${far}`)
  here(`link set ${near} up`)
  const plug = () => there(`link set ${far} up`)
  plug()
  return {
    address,
    plug,
    pull: () => there(`link set ${far} down`),
    stop() {
      here(`link delete ${near}`)
      process.kill(-relay.pid!)
      back.close()
    },
  }
}
