import type { Socket } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import type { Message, MessageBus, MessageLike } from 'dbus-next'
import { withTimeout } from '../timeout.ts'

/** Long enough for a service that the bus has to start first. */
const CALL_TIMEOUT_MS = 10_000
/** A restarted daemon is back within a second. Trying costs nothing. */
const RETURN_MS = 1000
const DAEMON = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

export interface Signal {
  interface: string
  member: string
  /** Without a sender, anybody on the bus can send the signal. */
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

/**
 * A D-Bus connection, made when first needed. Where there is no bus, calls fail and signals never come. After a restart
 * of the daemon they come again.
 */
export class Bus {
  readonly #address: string
  #connection: Promise<MessageBus> | undefined
  #disconnect = () => {}
  /** Each is called again when a lost connection is back. */
  readonly #subscriptions: (() => Promise<void>)[] = []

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

  /** Settles when the subscription is made, or when there turns out to be no bus. */
  async listen<Body extends unknown[]>(signal: Signal, listener: (...body: Body) => void): Promise<void> {
    const rule = Object.entries({ type: 'signal', ...signal }).map(([key, value]) => `${key}='${value}'`)
    await this.#subscribe(async () => {
      const bus = await this.#connected()
      bus.on('message', (message: Message) => {
        if (message.interface === signal.interface && message.member === signal.member)
          listener(...(message.body as Body))
      })
      await this.call({ ...DAEMON, member: 'AddMatch', signature: 's', body: [rule.join()] })
    })
  }

  /** Reports whether a service runs or can be started: once now, then whenever that may have changed. */
  async watch(name: string, listener: (isOffered: boolean) => void): Promise<void> {
    const names = async (member: string) => (await this.call<[string[]]>({ ...DAEMON, member }).catch(() => [])).flat()
    const tell = async () => {
      const lists = await Promise.all([names('ListNames'), names('ListActivatableNames')])
      listener(lists.flat().includes(name))
    }
    await this.listen({ interface: DAEMON.interface, member: 'NameOwnerChanged', arg0: name }, () => void tell())
    await this.#subscribe(tell)
  }

  dispose(): void {
    this.#subscriptions.length = 0
    this.#disconnect()
  }

  async #subscribe(subscribe: () => Promise<void>): Promise<void> {
    // Without a bus there are no signals.
    const attempt = () => subscribe().catch(() => {})
    this.#subscriptions.push(attempt)
    await attempt()
  }

  async #comeBack(): Promise<void> {
    this.#connection = undefined
    const isBack = () => this.#connected().then(Boolean, () => false)
    while (this.#subscriptions.length > 0 && !(await isBack())) await delay(RETURN_MS, null, { ref: false })
    for (const subscribe of this.#subscriptions) void subscribe()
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
    // With the key "socket", Node itself opens either kind; for the usual keys the library wants a native module.
    const bus = sessionBus({ busAddress: `unix:socket=${kind === 'abstract' ? '\0' : ''}${decodeURIComponent(name)}` })
    this.#disconnect = () => bus.disconnect()
    const connecting = new Promise<void>((resolve, reject) => bus.on('connect', resolve).on('error', reject))
    await withTimeout(CALL_TIMEOUT_MS, 'The bus', connecting)
    // The library does not report the end of a connection, and would write into it for ever.
    socketOf(bus).once('close', () => void this.#comeBack())
    return bus
  }
}

function socketOf(bus: MessageBus): Socket {
  return (bus as MessageBus & { _connection: { stream: Socket } })._connection.stream
}
