/*
 * Runs a ShareHostSession with real encryption against an in-memory relay and checks what the host
 * sends, types and refuses. Each test calls startShare, which starts a share and returns handles
 * on both ends: say delivers a message from the relay, sender seals frames in the name of a user,
 * and read decrypts what the host has sent. A guest must be let in before output is sent or
 * control can be granted. Since read empties the list of sent messages, tests also call it to
 * discard the opening frames.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RelayMessage } from '#contract/api/relay'
import { fromB64, fromUtf8, toB64, utf8 } from '#core-model/bytes'
import { Emitter } from '#core-model/emitter'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { encode } from '#core-model/terminal/charsets'
import { type ShareFrameBody, ShareFrameReceiver, ShareFrameSender } from '#crypto/share-frame'
import { parseShareInviteUrl } from '#crypto/share-invite'
import { createSodiumProvider } from '#crypto/sodium'
import type { RelayListener, RelayTerms } from '#services/account/sync-ports'
import { sessionHooks } from '../session/hooks.ts'
import { type ShareHostOptions, ShareHostSession } from './host.ts'

const crypto = await createSodiumProvider()
const [ADA, BOB] = [newId(), newId()]
const rethrow = (_: string, { error }: { error: unknown }) => {
  throw error
}

/** Ada's side of a shared session. The test acts as the relay, which may send anything and be slow. */
async function startShare(given: Partial<ShareHostOptions> = {}, charset = 'UTF-8') {
  const output = new Emitter<[Uint8Array]>(rethrow, '')
  const [write, resize, closed, ended] = [vi.fn(), vi.fn(async () => {}), vi.fn(), vi.fn()]
  const relay = { unsent: 0, terms: undefined as RelayTerms | undefined, sent: [] as RelayMessage[] }
  let listener!: RelayListener
  const host = new ShareHostSession({
    session: {
      id: 's1',
      charset,
      size: { cols: 80, rows: 24 },
      hooks: { ...sessionHooks(), output },
      keyboard: { write },
      resize,
    },
    user: { userId: ADA, serverUrl: 'https://sync.example.com' },
    crypto,
    relay: {
      async openRelay(_, terms) {
        relay.terms = terms
        return {
          send: (text) => void relay.sent.push(JSON.parse(text)),
          // A getter, so that a test can change the backlog midway and the output feed sees it at
          // its next check.
          get unsent() {
            return relay.unsent
          },
          close: closed,
          listen: (given) => void (listener = given),
        }
      },
    },
    policy: {},
    expiresAt: Date.now() + HOUR_MS,
    readOnly: false,
    events: { onChange() {}, onControlRequest() {}, onEnded: ended },
    ...given,
  })
  const { sessionId, shareKey } = parseShareInviteUrl(await host.start())
  onTestFinished(() => host.end())
  // One receiver serves the whole share and must open the frames in order, because a missing one
  // makes all later ones unreadable.
  const receiver = new ShareFrameReceiver(crypto, shareKey, sessionId)
  const say = (message: RelayMessage) => listener.onMessage(JSON.stringify(message))
  return {
    host,
    relay,
    output,
    write,
    ended,
    say,
    sender: (userId: string) => new ShareFrameSender(crypto, shareKey, sessionId, userId),
    /** The content that a guest can decrypt from the frames since the last call. */
    read: (): ShareFrameBody[] =>
      relay.sent.splice(0).flatMap((sent) => (sent.t === 'frame' ? receiver.open(sent) : [])),
    // The order matters: admit only works for someone who is waiting, and a join is ignored unless
    // that user was admitted.
    letIn: (userId: string) => {
      say({ t: 'admit-request', userId, name: '' })
      host.admit(userId)
      say({ t: 'join', userId, name: '' })
    },
  }
}

test('nothing is typed if the relay lets guests impersonate the host', async () => {
  const { say, sender, read, letIn, write, host } = await startShare()
  letIn(BOB)
  const grantOf = () => read().findLast(({ kind }) => kind === 'control')!.grant
  const typed = (grant?: string): ShareFrameBody => ({ kind: 'input', bytes: toB64(utf8('x')), grant })
  const grant = grantOf()
  // The grant is the current one, but while the host has control no sender counts as the holder,
  // not even the host's own id in another case.
  for (const from of [ADA, ADA.toUpperCase(), BOB]) say(sender(from).seal(typed(grant)))
  expect(write).not.toHaveBeenCalled()
  host.grantControl(BOB)
  const held = grantOf()
  for (const from of [ADA, newId()]) say(sender(from).seal(typed(held)))
  expect(write).not.toHaveBeenCalled()
  // Ids are compared without regard to case, so this frame is typed. It also shows that the
  // earlier ones were dropped for their sender, not for a bad grant.
  say(sender(BOB.toUpperCase()).seal(typed(held)))
  expect(write).toHaveBeenCalledOnce()
})

test('the terminal does not wait for a slow connection, and guests can still decrypt the output after a gap', async () => {
  const { relay, output, read, letIn } = await startShare()
  letIn(BOB)
  read()
  output.emit(utf8('first'))
  await expect.poll(() => relay.sent).toHaveLength(1)
  // Above the feed's limit of 4 MiB, so output is held back from here on.
  relay.unsent = 5 * 1024 * 1024
  for (let count = 0; count < 100; count++) output.emit(new Uint8Array(64 * 1024).fill(count))
  // Lets the feed's own setImmediate run first; otherwise the next check would pass before the
  // feed had tried to send.
  await new Promise(setImmediate)
  expect(relay.sent).toHaveLength(1)
  relay.unsent = 0
  await expect.poll(() => relay.sent).toHaveLength(2)
  const [first, rest] = read().map(({ bytes }) => fromB64(bytes!))
  expect(fromUtf8(first!)).toBe('first')
  // Each chunk is 64 KiB and filled with its index. The newest 1 MiB is 16 chunks, so 84 to 99
  // remain.
  expect([rest!.length, rest![0], rest!.at(-1)]).toEqual([1024 * 1024, 84, 99])
})

test('repeated requests for control by a guest are reported once a second', async () => {
  let now = 0
  const onControlRequest = vi.fn()
  const events = { onChange() {}, onControlRequest, onEnded() {} }
  const { letIn, say } = await startShare({ clock: () => now, expiresAt: HOUR_MS, events })
  letIn(BOB)
  const ask = () => say({ t: 'control-request', userId: BOB })
  for (let count = 0; count < 100; count++) ask()
  expect(onControlRequest).toHaveBeenCalledTimes(1)
  // Exactly one second after the first request is enough, as only a smaller gap counts as a
  // repeat.
  now = 1000
  ask()
  expect(onControlRequest).toHaveBeenCalledTimes(2)
})

test('a relay cannot have endless people wait', async () => {
  const { host, say } = await startShare()
  for (let count = 0; count < 300; count++) say({ t: 'admit-request', userId: newId(), name: '' })
  expect(host.waiting).toHaveLength(100)
})

test("a guest cannot set a terminal size that would freeze the host's window", async () => {
  const { host, letIn, read, say, sender } = await startShare()
  letIn(BOB)
  host.grantControl(BOB)
  const { grant } = read().findLast(({ kind }) => kind === 'control')!
  say(sender(BOB).seal({ kind: 'resize', cols: 10_000, rows: 10_000, grant }))
  // The host copies the size from the decrypted frame as it is, so the limit applies before that,
  // when the frame is sealed or opened.
  expect(host.guestSize).toEqual({ cols: 2000, rows: 1000 })
})

test('guests read and type UTF-8, whatever charset the host uses', async () => {
  const { relay, output, read, letIn, host, say, sender, write } = await startShare({}, 'Shift_JIS')
  letIn(BOB)
  read()
  const printed = encode('Shift_JIS', '日本')
  // Both characters take two bytes in Shift_JIS, so this ends in the middle of the second one. The
  // decoder must keep that byte until the next output.
  output.emit(printed.subarray(0, 3))
  await expect.poll(() => relay.sent).toHaveLength(1)
  output.emit(printed.subarray(3))
  await expect.poll(() => relay.sent).toHaveLength(2)
  expect(read().map(({ bytes }) => fromUtf8(fromB64(bytes!)))).toEqual(['日', '本'])
  host.grantControl(BOB)
  const { grant } = read().findLast(({ kind }) => kind === 'control')!
  const guest = sender(BOB)
  // The character has three bytes in UTF-8. The first frame decodes to an empty string, and the
  // second completes it.
  for (const part of [utf8('日').subarray(0, 2), utf8('日').subarray(2)])
    say(guest.seal({ kind: 'input', bytes: toB64(part), grant }))
  expect(write.mock.calls.flat(1)).toContain('日')
})

test("a team's policy controls whether, how and for how long its hosts can be shared", async () => {
  const locked = (key: 'share.mode' | 'share.maxHours', value: string | number) => ({
    policy: { [key]: { key, locked: { value, teams: ['t'] } } },
  })
  // A fixed clock makes the remaining time exactly the given number, so the limits can be tested
  // to the millisecond.
  const lasting = (ms: number) => ({ expiresAt: 1000 + ms, clock: () => 1000 })
  const refused = (given: Partial<ShareHostOptions>, code: string) =>
    expect(startShare(given)).rejects.toMatchObject({ code })
  await refused(lasting(0), 'VALIDATION')
  await refused(locked('share.mode', 'off'), 'POLICY_LOCKED')
  await refused({ ...locked('share.maxHours', 24), ...lasting(DAY_MS + 1) }, 'POLICY_LOCKED')
  const { relay } = await startShare({ ...locked('share.maxHours', 24), ...lasting(DAY_MS) })
  expect(relay.terms).toEqual({ expiresAt: 1000 + DAY_MS, readOnly: false })
  const watched = await startShare(locked('share.mode', 'readOnly'))
  watched.letIn(BOB)
  // Ignored in a read-only share, so control stays with the host.
  watched.host.grantControl(BOB)
  expect([watched.relay.terms?.readOnly, watched.host.hasControl]).toEqual([true, true])
})
