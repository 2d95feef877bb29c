import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { expect } from 'vitest'
import { setEnvironment } from './environment.ts'
import { startDisplay } from './private-display.ts'

export interface PrivateDesktop {
  /** The user's home folder. */
  home: string
  /** Starts a program that is ended with the desktop. */
  start(program: string, ...args: string[]): ChildProcess
  /** Installs a shell script that takes precedence over other programs of that name. */
  install(name: string, script: string): Promise<void>
  end(): Promise<void>
}

/**
 * Starts a display and both buses without any service, with a new home folder. All are set in this process's
 * environment until `end`.
 */
export async function startDesktop(): Promise<PrivateDesktop> {
  const home = await mkdtemp(join(tmpdir(), 'desktop-'))
  const display = await startDisplay()
  const children: ChildProcess[] = []
  const start = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] })
    children.push(child)
    return child
  }
  const startBus = async (address: string) => {
    const policy = '<allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/>'
    const file = join(home, 'bus.conf')
    await writeFile(
      file,
      `<busconfig><listen>${address}</listen><policy context="default">${policy}</policy></busconfig>`,
    )
    await once(start('dbus-daemon', `--config-file=${file}`, '--print-address').stdout!, 'data')
    return address
  }
  await mkdir(join(home, 'bin'))
  const restore = setEnvironment({
    HOME: home,
    PATH: `${join(home, 'bin')}:${process.env['PATH']}`,
    XDG_RUNTIME_DIR: home,
    XDG_CONFIG_HOME: undefined,
    XDG_DATA_HOME: undefined,
    XDG_CURRENT_DESKTOP: undefined,
    WAYLAND_DISPLAY: undefined,
    NO_AT_BRIDGE: '1',
    // One for each kind of address.
    DBUS_SESSION_BUS_ADDRESS: await startBus(`unix:abstract=${home}/session`),
    DBUS_SYSTEM_BUS_ADDRESS: await startBus(`unix:path=${home}/system`),
  })
  return {
    home,
    start,
    install: (name, script) => writeFile(join(home, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 }),
    async end() {
      await Promise.all(children.map(stop))
      restore()
      await display.end()
      await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
    },
  }
}

/** Starts an unlocked keyring, as on most computers. */
export async function startKeyring(desktop: PrivateDesktop): Promise<void> {
  desktop.start('gnome-keyring-daemon', '--foreground', '--components=secrets', '--unlock').stdin!.end('password')
  while (!(await busNames()).includes('org.freedesktop.secrets')) await delay(40)
}

export const busNames = (): Promise<string> =>
  run('dbus-send', '--session', '--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames')

export async function stop(child: ChildProcess): Promise<void> {
  if (child.kill('SIGKILL')) await once(child, 'exit')
}

/** Returns a program's output. */
export async function run(program: string, ...args: string[]): Promise<string> {
  return (await promisify(execFile)(program, args, { maxBuffer: 2 ** 26 })).stdout.trim()
}

/** Polls until the expectation holds. On a busy machine, starting a browser alone can take 20 s. */
export function soon<Value>(read: () => Value): ReturnType<typeof expect.poll<Value>> {
  return expect.poll(read, { timeout: 55_000, interval: 40 })
}
