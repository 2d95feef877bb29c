/*
 * Counts how many requests the client sends before it gets a reply, without a real server. Written
 * packets are collected, and each `answerAll` advances a fake clock by the round trip and confirms
 * them, which frees room for the next batch.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SftpClient } from './client.ts'
import { ResponseType, packet, packetSplitter, Request, Status } from './packets.ts'

const PIECE = Buffer.alloc(255 * 1024)
const PIECES = 12

// Near, 2048 KB hold 8 pieces of 255 KB, and the 256 KB while typing hold one. At 30 ms, 30 × 256
// KB more fit all 12 pieces and the close.
test.each([
  ['near', 0, false, 8],
  ['near', 0, true, 1],
  ['far', 30, false, PIECES + 1],
  ['far', 30, true, PIECES + 1],
])(
  'a %s server (%i ms) gets as many requests at once as its connection needs, all in order (typed beside: %s)',
  async (_, roundTripMs, isTyped, atOnce) => {
    // Not 0: the client takes a send time of 0 as not yet sent and would refuse the reply.
    let now = 1
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
    onTestFinished(() => clock.mockRestore())
    const unanswered: Buffer[] = []
    const write = packetSplitter((request) => request[0] !== Request.INIT && unanswered.push(request))
    const client = new SftpClient({ write, close: () => {}, isTypedBeside: () => isTyped })
    const answerAll = async (): Promise<number[]> => {
      // One turn sends only a part of them.
      for (let sent = -1; sent < unanswered.length; await nextTurn()) sent = unanswered.length
      now += roundTripMs
      const requests = unanswered.splice(0)
      for (const request of requests) client.receive(packet(ResponseType.STATUS, [request.readUInt32BE(1), Status.OK]))
      return requests.map((request) => request[0]!)
    }
    // Its reply sets the round-trip time; before that, the limit is infinite.
    void client.ask(Request.STAT, [])
    await answerAll()

    const types = Array.from({ length: PIECES }, (_, index) => (index % 2 ? Request.READ : Request.WRITE))
    for (const type of types) void client.ask(type, [], type === Request.READ ? PIECE.length : PIECE)
    void client.ask(Request.CLOSE, [])
    const seen = await answerAll()
    expect(seen).toHaveLength(atOnce)
    for (let round = 0; round < PIECES; round++) seen.push(...(await answerAll()))
    expect(seen).toEqual([...types, Request.CLOSE])
  },
)
