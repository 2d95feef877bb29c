import { execFileSync, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream'

/**
 * As root only: a way to a port of 127.0.0.1 over a cable that can be pulled. Its far end lies in a network namespace,
 * where the same port is open under `address`. The cable goes with the last process there.
 */
export async function startLink(port: number, folder: string) {
  // Set aside for tests of networks.
  const net = `198.18.${randomInt(256)}`
  const [near, far, address] = [`velmarch${process.pid}`, 'far', `${net}.2`]
  // The way back out of the namespace is a file, so nothing listens on this side of the cable.
  const path = join(folder, 'link')
  const back = createServer((socket) => pipeline(socket, connect(port, '127.0.0.1'), socket, () => {})).listen(path)
  const listen = `TCP-LISTEN:${port},fork,nodelay`
  const relay = spawn('unshare', ['-n', 'socat', '-d', '-d', listen, `UNIX-CONNECT:${path}`], { detached: true })
  // Its first word comes from within the namespace.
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
