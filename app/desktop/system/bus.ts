import type { Message, MessageBus, MessageLike } from 'dbus-next'
import { withTimeout } from '../timeout.ts'

/** Long enough for a service that the bus has to start first. */
const CALL_TIMEOUT_MS = 10_000
const DAEMON = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

export interface Signal {
  interface: string
  member: string
  /** Without it, anybody on the bus can send the signal. */
  sender?: string
  path?: string
  arg0?: string
}

export function sessionBus(): Bus {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env
  return new Bus(DBUS_SESSION_BUS_ADDRESS || (XDG_RUNTIME_DIR ? `unix:path=${XDG_RUNTIME_DIR}/bus` : ''))
}

export function systemBus(): Bus {
  return new Bus(process.env['DBUS_SYSTEM_BUS_ADDRESS'] || 'unix:path=/run/dbus/system_bus_socket')
}

/** A D-Bus, connected when first needed. Where there is none, calls fail and signals never come. */
export class Bus {
  readonly #address: string
  #connection: Promise<MessageBus> | undefined
  #disconnect = () => {}

  constructor(address: string) {
    this.#address = address
  }

  call<Answer extends unknown[]>(call: MessageLike, timeoutMs = CALL_TIMEOUT_MS): Promise<Answer> {
    const answer = async () => {
      const bus = await this.#connected()
      const { Message } = await import('dbus-next')
      return (await bus.call(new Message(call)))?.body as Answer
    }
    return withTimeout(timeoutMs, call.destination ?? 'The bus', answer())
  }

  /** Settles when the bus has taken the wish, or has turned out to be missing. */
  async listen<Body extends unknown[]>(signal: Signal, listener: (...body: Body) => void): Promise<void> {
    const rule = Object.entries({ type: 'signal', ...signal }).map(([key, value]) => `${key}='${value}'`)
    try {
      const bus = await this.#connected()
      bus.on('message', (message: Message) => {
        if (message.interface === signal.interface && message.member === signal.member)
          listener(...(message.body as Body))
      })
      await this.call({ ...DAEMON, member: 'AddMatch', signature: 's', body: [rule.join()] })
    } catch {
      // No bus, no signals.
    }
  }

  /** Tells whether a service runs or would be started for a call: once now, then whenever that may have changed. */
  async watch(name: string, listener: (isOffered: boolean) => void): Promise<void> {
    const names = async (member: string) => (await this.call<[string[]]>({ ...DAEMON, member }).catch(() => [])).flat()
    const tell = async () => {
      const lists = await Promise.all([names('ListNames'), names('ListActivatableNames')])
      listener(lists.flat().includes(name))
    }
    await this.listen({ interface: DAEMON.interface, member: 'NameOwnerChanged', arg0: name }, () => void tell())
    await tell()
  }

  dispose(): void {
    this.#disconnect()
  }

  #connected(): Promise<MessageBus> {
    return (this.#connection ??= this.#connect().catch((error) => {
      // The next call tries again.
      this.#connection = undefined
      throw error
    }))
  }

  async #connect(): Promise<MessageBus> {
    const [, kind, name] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(this.#address) ?? []
    if (!name) throw new Error('There is no message bus')
    const { sessionBus } = await import('dbus-next')
    // Named "socket", either kind is opened by Node itself; the library would want a native module for them.
    const bus = sessionBus({ busAddress: `unix:socket=${kind === 'abstract' ? '\0' : ''}${decodeURIComponent(name)}` })
    this.#disconnect = () => bus.disconnect()
    const connecting = new Promise<void>((resolve, reject) => bus.on('connect', resolve).on('error', reject))
    await withTimeout(CALL_TIMEOUT_MS, 'The bus', connecting)
    return bus
  }
}
