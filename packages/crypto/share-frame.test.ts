/*
 * Checks the sealing and opening of share frames with a real sodium provider. One sender's frames
 * are delivered in order, repeated, skipped and altered, to show which of them a receiver refuses
 * and that a refusal leaves its state alone. The remaining tests cover the sender's counter and
 * the validation of bodies, including the exact messages.
 */
import { expect, test } from 'vitest'
import { ShareFrameReceiver, ShareFrameSender, validatePlain } from './share-frame.ts'
import { createShareKey } from './share-invite.ts'
import { createSodiumProvider } from './sodium.ts'

const sodium = await createSodiumProvider()
const shareKey = createShareKey(sodium)
const body = { kind: 'output', bytes: 'YWJj' } as const

test("a sender's frames are accepted in strict order, starting with any number", () => {
  const sender = new ShareFrameSender(sodium, shareKey, 'session', 'alice', { startSeq: 5 })
  const receiver = new ShareFrameReceiver(sodium, shareKey, 'session')
  const frames = Array.from({ length: 5 }, () => sender.seal(body))
  // Looks a frame up by its sequence number: the sender starts at 5, so number 8 is `frames[3]`.
  const frame = (seq: number) => frames[seq - 5]!
  for (const seq of [5, 6, 7]) expect(receiver.open(frame(seq))).toEqual(body)

  // After 5, 6 and 7 the receiver expects 8. The two refusals below do not change that, so both
  // report the same `expected`.
  const refused = (message: string, got: number) =>
    expect.objectContaining({
      code: 'CRYPTO_REPLAY',
      message: `Share frame from alice ${message}`,
      details: { from: 'alice', epoch: frame(5).epoch, expected: 8, got },
    })
  expect(() => receiver.open(frame(7))).toThrow(refused('replayed or reordered', 7))
  expect(() => receiver.open(frame(9))).toThrow(refused('skipped frames', 9))
  // Number 8 passes the order check, but the data was sealed for number 9. The failure must not
  // use up number 8, as the next line shows.
  expect(() => receiver.open({ ...frame(8), data: frame(9).data })).toThrow('AEAD decryption failed')
  expect(receiver.open(frame(8))).toEqual(body)

  // A second sender for alice creates its own epoch, so its number 0 starts a new stream and is no
  // replay.
  expect(receiver.open(new ShareFrameSender(sodium, shareKey, 'session', 'alice').seal(body))).toEqual(body)
  expect(() => new ShareFrameReceiver(sodium, shareKey, 'other').open(frame(5))).toThrow('AEAD decryption failed')
  // An unseen epoch has no last number, so this frame gets past the order check and fails on its
  // 15 characters. The next one has the expected number 9 and fails on its data.
  expect(() => receiver.open({ ...frame(9), epoch: 'x'.repeat(15) })).toThrow('Share frame epoch must be 16-64')
  expect(() => receiver.open({ ...frame(9), data: 'a=' })).toThrow('Share frame data is not base64url')
})

test('an invalid body does not use up a number', () => {
  const sender = new ShareFrameSender(sodium, shareKey, 'session', 'alice')
  expect(() => sender.seal({ kind: 'control', holder: 'bob' })).toThrow('control needs holder and grant')
  expect(sender.nextSeq).toBe(0)
  expect(() => new ShareFrameSender(sodium, shareKey, 'session', 'a|b')).toThrow('from must be a non-empty id')
})

// `YQ` lacks its padding. The 65 emoji are 130 UTF-16 units, above the limit of 128. Where `cols`
// and `rows` are both wrong, the first problem is the one reported.
test.each([
  [null, 'is not an object'],
  [{ kind: 'chat' }, 'has an unknown kind'],
  [{ kind: 'output', bytes: 1 }, 'bytes is not a string'],
  [{ kind: 'output', bytes: 'YQ' }, 'bytes is not base64'],
  [{ kind: 'resize', cols: 80, rows: 0 }, 'rows is invalid'],
  [{ kind: 'resize', cols: 80.5, rows: 0 }, 'cols is invalid'],
  [{ kind: 'input', grant: 'short' }, 'grant is invalid'],
  [{ kind: 'control', holder: '', grant: 'x'.repeat(8) }, 'holder is invalid'],
  [{ kind: 'control', holder: '😀'.repeat(65), grant: 'x'.repeat(8) }, 'holder is invalid'],
  [{ kind: 'control', grant: 'x'.repeat(8) }, 'control needs holder and grant'],
])('the body %j %s', (value, reason) => {
  expect(() => validatePlain(value)).toThrow(
    expect.objectContaining({ code: 'CRYPTO_DECRYPT_FAILED', message: `Share frame ${reason}` }),
  )
})

test('unknown properties are removed', () => {
  expect(validatePlain({ ...body, script: 'x' })).toEqual(body)
})
