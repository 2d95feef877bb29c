/*
 * Tests the JSON-RPC peer, and the client on top of it, over a transport held in memory. A test
 * feeds messages in with receive, as if the other side had sent them, and compares what the peer
 * transmitted with sent. Ids can be written as literals because a peer numbers its own requests
 * from 1. One test connects two peers by passing messages between two such transports by hand,
 * which lets it choose what is delivered and when.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { wire } from '../../test/core/wire.ts'
import { CoreClient } from './client.ts'
import { RpcError } from './errors.ts'
import { JsonRpcPeer } from './peer.ts'

/**
 * setImmediate fires after the promise callbacks that are already queued, so handlers and replies
 * that need no timer have finished by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve))
// Runs even if a test fails halfway, so that fake timers do not leak into the next test.
afterEach(() => void vi.useRealTimers())

test('responses are matched to their requests in any order', async () => {
  const { transport, receive, sent } = wire()
  const peer = new JsonRpcPeer(transport)
  const first = peer.request('fs.roots', {})
  const second = peer.request('fs.home', { target: { kind: 'local' } })
  expect(sent).toEqual([
    { jsonrpc: '2.0', id: 1, method: 'fs.roots', params: {} },
    { jsonrpc: '2.0', id: 2, method: 'fs.home', params: { target: { kind: 'local' } } },
  ])
  // The answer to the second request comes first. Its data.kind becomes the code of the RpcError,
  // and the rest of data becomes the details.
  receive({ id: 2, error: { code: 1600, message: 'gone', data: { kind: 'SFTP_NO_SUCH_FILE', path: '/x' } } })
  receive({ id: 1, result: { roots: ['/'] } })
  await expect(first).resolves.toEqual({ roots: ['/'] })
  await expect(second).rejects.toMatchObject({ code: 'SFTP_NO_SUCH_FILE', details: { path: '/x' } })
})

// Both requests are answered at once, the long one first. The short one still wins the race,
// because the long list is parsed in the background.
test('a long response is validated completely, without delaying others', async () => {
  const { transport, receive } = wire()
  const peer = new JsonRpcPeer(transport)
  const entry = { type: 'file', size: 0, mode: 0, mtime: 0, hidden: false }
  const entries = Array.from({ length: 2100 }, (_, n) => ({ ...entry, name: String(n) }))
  const list = () => peer.request('fs.list', { target: { kind: 'local' }, path: '/' })
  const [long, short] = [list(), list()]
  receive({ id: 1, result: { path: '/', entries } })
  receive({ id: 2, result: { path: '/short', entries: [] } })
  expect(await Promise.race([long, short])).toMatchObject({ path: '/short' })
  expect(await long).toEqual({ path: '/', entries })
  // The first result lacks its path. In the second, the entry without a name is the last of 2101,
  // so a check that stopped early would miss it. The ids continue at 3 because the two requests
  // above used 1 and 2.
  for (const [index, result] of [{ entries }, { path: '/', entries: [...entries, entry] }].entries()) {
    const invalid = list()
    receive({ id: 3 + index, result })
    await expect(invalid).rejects.toThrow('invalid result for fs.list')
  }
})

// The three handlers run interleaved, so parts of different requests alternate on the wire. The
// parts must be sorted by request id and joined in the order of arrival, with the final result at
// the end.
test('the lists of a result can arrive in parts, between other messages', async () => {
  const [near, far] = [wire(), wire()]
  const [asking, answering] = [new JsonRpcPeer(near.transport), new JsonRpcPeer(far.transport)]
  const entry = { type: 'file', size: 0, mode: 0, mtime: 0, hidden: false } as const
  answering.setRequestHandler('fs.list', async ({ path }, { sendPart }) => {
    for (const name of ['a', 'b']) {
      sendPart({ entries: [{ ...entry, name: path + name }] })
      // Gives way after each part, so that the other handlers can send theirs in between.
      await settled()
    }
    return { path, entries: [{ ...entry, name: `${path}c` }] }
  })
  const abort = new AbortController()
  const list = (path: string, signal?: AbortSignal) =>
    asking.request('fs.list', { target: { kind: 'local' }, path }, { signal })
  const lists = [list('/1'), list('/2')]
  const cancelled = list('/3', abort.signal)
  abort.abort()
  await expect(cancelled).rejects.toMatchObject({ code: 'CANCELLED' })
  // Delivers the three requests but not the cancellation that follows them, as if it were still on
  // its way. The far side therefore answers the cancelled request too.
  for (const message of near.sent.slice(0, 3)) far.receive(message)
  // Three requests with two parts and one response each make 9 messages.
  await expect.poll(() => far.sent).toHaveLength(9)
  // The parts for request 3 now find no pending request. They must be ignored without disturbing
  // the other two lists.
  for (const message of far.sent) near.receive(message)
  const names = (await Promise.all(lists)).map(({ entries }) => entries.map(({ name }) => name))
  expect(names).toEqual([
    ['/1a', '/1b', '/1c'],
    ['/2a', '/2b', '/2c'],
  ])
})

test('a request that is aborted or times out is cancelled at the other end, once', async () => {
  vi.useFakeTimers()
  const { transport, receive, sent } = wire()
  const peer = new JsonRpcPeer(transport)
  const abort = new AbortController()
  const aborted = peer.request('fs.roots', {}, { signal: abort.signal })
  const late = peer.request('fs.roots', {}, { timeoutMs: 50 })
  // The timeout rejects this promise while the clock is advanced, before the expectation below is
  // attached. Without a handler, Node would report an unhandled rejection.
  late.catch(() => {})
  abort.abort()
  vi.advanceTimersByTime(60)
  await expect(aborted).rejects.toMatchObject({ code: 'CANCELLED', message: 'fs.roots cancelled' })
  await expect(late).rejects.toMatchObject({ message: 'fs.roots timed out after 50 ms', details: { timeoutMs: 50 } })
  // The signal is already aborted, so the request is refused before it is sent. It must add
  // nothing to the messages checked next.
  await expect(peer.request('fs.roots', {}, { signal: abort.signal })).rejects.toMatchObject({ code: 'CANCELLED' })
  // Skips the two requests themselves. What remains is one cancellation for each.
  expect(sent.slice(2)).toEqual([
    { jsonrpc: '2.0', method: '$/cancel', params: { id: 1 } },
    { jsonrpc: '2.0', method: '$/cancel', params: { id: 2 } },
  ])
  // The other side may have answered before it saw the cancellation. Such an answer is recorded as
  // a protocol error and changes nothing else.
  receive({ id: 1, result: { roots: [] } })
  expect(peer.recentProtocolErrors()).toMatchObject([{ message: 'response for unknown request id 1' }])
})

// Each row has a name, the incoming message, the replies expected and the number of protocol
// errors recorded. Without a usable id there is no reply, except for text that is no JSON, which
// is answered with a null id. Unknown methods and invalid params are answered but not recorded, as
// the message itself was well-formed.
test.each<[string, object | string, object[], number]>([
  ['no JSON', '{', [{ id: null, error: { code: -32700, message: 'parse error' } }], 1],
  ['a batch', '[]', [], 1],
  ['a fraction as id', { id: 1.5, method: 'hostkey.verify' }, [], 1],
  ['neither question nor answer', { id: 4 }, [{ id: 4, error: { code: -32600 } }], 1],
  ['another version', { jsonrpc: '1', id: 'a', method: 'x' }, [{ id: 'a', error: { code: -32600 } }], 1],
  ['an unknown method', { id: 5, method: 'toString' }, [{ id: 5, error: { code: -32601 } }], 0],
  ['invalid params', { id: 6, method: 'auth.passphrase', params: {} }, [{ id: 6, error: { code: -32602 } }], 0],
  ['a notification with a member too many', { method: 'core.log', params: { level: 'info', msg: '', x: 1 } }, [], 1],
  ['a notification nobody wants', { id: null, method: 'core.log', params: { level: 'info', msg: '' } }, [], 0],
  ['an answer nobody asked for', { id: '1', result: {} }, [], 1],
])('%s does no harm', async (_name, message, answers, errors) => {
  const { transport, receive, sent } = wire()
  const peer = new JsonRpcPeer(transport)
  const heard = vi.fn()
  peer.onNotification('core.log', ({ level }) => level === 'error' && heard())
  // A handler must exist for the row with invalid params, because the peer looks for the handler
  // before it checks the params.
  peer.setRequestHandler('auth.passphrase', () => ({ cancel: true }))
  receive(message)
  await settled()
  expect(sent).toMatchObject(answers)
  expect(sent).toHaveLength(answers.length)
  expect(peer.recentProtocolErrors()).toHaveLength(errors)
  expect(heard).not.toHaveBeenCalled()
})

test('the other side can cancel its requests', async () => {
  const { transport, receive, sent } = wire()
  const peer = new JsonRpcPeer(transport)
  const signals: AbortSignal[] = []
  peer.setRequestHandler('auth.passphrase', (_params, { signal }) => {
    signals.push(signal)
    // Never settles, so the reply expected below can come only from the cancellation.
    return new Promise(() => {})
  })
  receive({ id: 7, method: 'auth.passphrase', params: { keyRef: 'k', attempt: 1 } })
  // The string "7" is a different id from the number 7 and must not cancel the request.
  receive({ method: '$/cancel', params: { id: '7' } })
  expect(signals[0]!.aborted).toBe(false)
  receive({ method: '$/cancel', params: { id: 7 } })
  expect(signals[0]!.aborted).toBe(true)
  expect(sent).toMatchObject([{ id: 7, error: { code: 1003 } }])
})

test('a response that cannot be sent becomes an error', async () => {
  const { transport, receive, sent } = wire()
  const peer = new JsonRpcPeer({
    ...transport,
    send(text) {
      // The path alone has 1000 characters, so the response around it exceeds the limit, while the
      // short error that replaces it passes.
      if (text.length > 1000) throw new RpcError('INVALID_PARAMS', 'too long')
      transport.send(text)
    },
  })
  peer.setRequestHandler('fs.realpath', () => ({ path: 'x'.repeat(1000) }))
  receive({ id: 1, method: 'fs.realpath', params: { target: { kind: 'local' }, path: '' } })
  await settled()
  expect(sent).toMatchObject([{ id: 1, error: { message: 'too long', data: { kind: 'INVALID_PARAMS' } } }])
})

test('output waits for the first consumer, and is acknowledged after the last one', async () => {
  const { transport, receive, sent } = wire()
  const client = new CoreClient(transport)
  const data = (seq: number, text: string) =>
    receive({ method: 'stream.data', params: { sid: 's', seq, data: btoa(text) } })
  const acks = () => sent.map(({ params }) => (params as { bytes: number }).bytes)
  // Nobody listens yet, so both chunks are kept and not acknowledged.
  data(1, 'a')
  data(2, 'bc')
  expect(sent).toEqual([])

  const stream = client.stream('s')
  let seen = ''
  const slow = Promise.withResolvers<void>()
  const unsubscribe = stream.onData((bytes) => void (seen += String(bytes)))
  // The first consumer gets the kept chunks immediately, and their sizes, 1 and 2 bytes, are
  // acknowledged.
  expect([seen, acks()]).toEqual(['abc', [1, 2]])
  stream.onData(() => slow.promise)
  // The second consumer returns a pending promise, so these 3 bytes stay unacknowledged although
  // the first consumer has finished.
  data(3, 'def')
  data(4, '')
  await settled()
  expect(acks()).toEqual([1, 2])
  // A consumer that fails counts as finished too. The empty chunk adds no acknowledgement of 0
  // bytes.
  slow.reject(new Error('closed window'))
  await settled()
  expect(acks()).toEqual([1, 2, 3])
  unsubscribe()
  // The removed consumer must not see this chunk, so seen stays at six characters.
  data(5, 'ghij')
  expect(seen).toBe('abcdef')
})

test('if the core crashes, every request and open stream ends', async () => {
  const { transport, receive, lose, sent } = wire()
  const client = new CoreClient(transport)
  const request = client.methods['fs.roots']({})
  const [open, ended] = [client.stream('open'), client.stream('ended')]
  // This stream ends properly before the crash and must keep its own exit info afterwards.
  receive({ method: 'stream.exit', params: { sid: 'ended', info: { reason: 'exited', exitCode: 3 } } })
  lose(new Error('exit code 9'))
  await expect(request).rejects.toMatchObject({ code: 'INTERNAL', message: 'core transport closed: exit code 9' })
  const crash = { reason: 'error', error: { kind: 'INTERNAL', message: 'core closed: exit code 9' } }
  await expect(open.exited).resolves.toMatchObject(crash)
  // A stream first asked for after the crash must end as well, or its user would wait forever.
  await expect(client.stream('named by the last answer').exited).resolves.toMatchObject(crash)
  await expect(ended.exited).resolves.toEqual({ reason: 'exited', exitCode: 3 })
  // Closing a stream that has ended sends nothing, so the one message counted below is the
  // fs.roots request.
  await ended.close()
  expect(sent).toHaveLength(1)
  expect(() => open.write('x')).toThrow('peer is closed')
})

test('a core of another version is refused', async () => {
  const { transport, receive } = wire()
  // With "params" the peer hands the result on without checking it against a schema, so the
  // refusal comes from hello itself.
  const greeting = new CoreClient(transport, { validation: 'params' }).hello()
  receive({ id: 1, result: { version: '9', protocolVersion: 2, capabilities: [] } })
  await expect(greeting).rejects.toThrow('core speaks protocol 2, client needs 1')
})
