const IAC = 255
const DONT = 254
const DO = 253
const WONT = 252
const WILL = 251
const SB = 250
const SE = 240

const BINARY = 0
const ECHO = 1
const SUPPRESS_GO_AHEAD = 3
const TERMINAL_TYPE = 24
const WINDOW_SIZE = 31
const TERMINAL_SPEED = 32

/** The options that each side may enable. All others are declined. */
const OURS = new Set([BINARY, SUPPRESS_GO_AHEAD, TERMINAL_TYPE, WINDOW_SIZE, TERMINAL_SPEED])
const THEIRS = new Set([BINARY, ECHO, SUPPRESS_GO_AHEAD])

const LONGEST_SUBNEGOTIATION = 1024
const [CR, NUL] = [13, 0]

export interface TelnetEvents {
  data(bytes: Buffer): void
  send(bytes: Buffer): void
  /** The server starts or stops echoing typed text. Called at most once per chunk. */
  echo(isRemote: boolean): void
}

/** The client side of telnet: removes commands from the output and answers them. Never starts a negotiation. */
export class TelnetProtocol {
  readonly #events: TelnetEvents
  readonly #termType: string
  #cols: number
  #rows: number
  readonly #weDo = new Set<number>()
  readonly #theyDo = new Set<number>()
  /** The command that is being parsed: IAC, its verb, and the bytes that follow. */
  #command: number[] = []
  #afterReturn = false

  constructor(termType: string, cols: number, rows: number, events: TelnetEvents) {
    this.#termType = termType
    this.#cols = cols
    this.#rows = rows
    this.#events = events
  }

  /** Whether the server shows what is typed, or hides it on purpose. */
  get isEchoing(): boolean {
    return this.#theyDo.has(ECHO)
  }

  receive(chunk: Buffer): void {
    const isPlain = this.#command.length === 0 && !this.#afterReturn && !chunk.includes(IAC) && !chunk.includes(CR)
    if (isPlain) return this.#events.data(chunk)
    const text = Buffer.allocUnsafe(chunk.length)
    let length = 0
    const wasEchoing = this.#theyDo.has(ECHO)
    for (const byte of chunk) {
      if (this.#command.length > 0) {
        if (this.#command.length === 1 && byte === IAC) {
          this.#command = []
          text[length++] = IAC
        } else {
          this.#readCommand(byte)
        }
      } else if (byte === IAC) {
        this.#command = [IAC]
      } else if (!(this.#afterReturn && byte === NUL)) {
        text[length++] = byte
        this.#afterReturn = byte === CR && !this.#theyDo.has(BINARY)
        continue
      }
      this.#afterReturn = false
    }
    if (this.#theyDo.has(ECHO) !== wasEchoing) this.#events.echo(!wasEchoing)
    if (length > 0) this.#events.data(text.subarray(0, length))
  }

  /** Encodes typed text for the connection. */
  encode(bytes: Buffer): Buffer {
    if (!bytes.includes(IAC) && (this.#weDo.has(BINARY) || !bytes.includes(CR))) return bytes
    const encoded: number[] = []
    for (const [index, byte] of bytes.entries()) {
      encoded.push(byte)
      if (byte === IAC) encoded.push(IAC)
      // A carriage return that is not part of a line break must be followed by NUL.
      if (byte === CR && !this.#weDo.has(BINARY) && bytes[index + 1] !== 10) encoded.push(NUL)
    }
    return Buffer.from(encoded)
  }

  resize(cols: number, rows: number): void {
    this.#cols = cols
    this.#rows = rows
    if (this.#weDo.has(WINDOW_SIZE)) this.#sendSize()
  }

  #readCommand(byte: number): void {
    const [, verb = byte] = this.#command
    this.#command.push(byte)
    if (verb === SB) {
      const isEnd = byte === SE && this.#command.at(-2) === IAC
      if (isEnd) this.#subnegotiate(this.#command.slice(2, -2))
      if (isEnd || this.#command.length > LONGEST_SUBNEGOTIATION) this.#command = []
    } else if (verb < WILL) {
      this.#command = []
    } else if (this.#command.length === 3) {
      this.#negotiate(verb, byte)
      this.#command = []
    }
  }

  /** Answers only actual changes. Otherwise both sides would negotiate forever. */
  #negotiate(verb: number, option: number): void {
    const [options, allowed, yes, no] =
      verb === DO || verb === DONT ? [this.#weDo, OURS, WILL, WONT] : [this.#theyDo, THEIRS, DO, DONT]
    const isWanted = verb === DO || verb === WILL
    if (isWanted === options.has(option)) return
    if (isWanted && !allowed.has(option)) return this.#events.send(Buffer.of(IAC, no, option))
    if (isWanted) options.add(option)
    else options.delete(option)
    this.#events.send(Buffer.of(IAC, isWanted ? yes : no, option))
    if (option === WINDOW_SIZE && isWanted) this.#sendSize()
  }

  #subnegotiate([option, request]: number[]): void {
    if (request !== 1) return
    if (option === TERMINAL_TYPE) this.#sendOption(TERMINAL_TYPE, Buffer.from(`\0${this.#termType}`))
    if (option === TERMINAL_SPEED) this.#sendOption(TERMINAL_SPEED, Buffer.from('\x0038400,38400'))
  }

  #sendSize(): void {
    const size = Buffer.alloc(4)
    size.writeUInt16BE(Math.min(this.#cols, 65535))
    size.writeUInt16BE(Math.min(this.#rows, 65535), 2)
    this.#sendOption(WINDOW_SIZE, size)
  }

  #sendOption(option: number, value: Buffer): void {
    const escaped = [...value].flatMap((byte) => (byte === IAC ? [IAC, IAC] : [byte]))
    this.#events.send(Buffer.of(IAC, SB, option, ...escaped, IAC, SE))
  }
}
