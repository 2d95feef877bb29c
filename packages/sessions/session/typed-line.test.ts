/*
 * Checks which keys TypedLine lets through when a stream drops in the middle of a line, and when
 * several sessions share that line. Scenarios are lists of steps: named ones move the fake clock
 * or call a method, and any other string is typed. `cut` measures the time since the last key with
 * performance.now(), so the fake clock has to drive that as well as the timeouts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NEW_LINE_PAUSE_MS, TYPING_PAUSE_MS, TypedLine } from './typed-line.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const PAUSE = 'pause'
const LONG_PAUSE = 'long pause'
const DROP = 'drop'
const RETURN = 'return'
const PROMPT = 'prompt'
const TMUX = 'tmux shows the same line'
const RECONNECT = 'reconnect by hand'
const ANSWER = 'answer a question of the connect'

// `arrived` joins what was sent before and after the drop, so "vils\r" is "vi" to the old shell
// and "ls\r" to the new one. The key that ends a cut line is itself dropped. In the case without a
// pause, two pauses of 2000 ms do not add up to the 3000 ms needed at the prompt, because "y"
// between them restarts that wait.
test.each<[what: string, steps: string[], arrived: string]>([
  ['the end of a started line', ['cd /tmp && ', DROP, RETURN, PAUSE, 'rm -rf *\r', 'ls\r'], 'cd /tmp && ls\r'],
  ['text for an editor', ['one\r', DROP, 'two\rthr', RETURN, 'ee\r', 'rm x\r', PAUSE, 'ls\r'], 'one\rls\r'],
  ['keys before the return', ['ls\r', PAUSE, DROP, 'rm -r', PAUSE, RETURN, ' /tmp\r', PAUSE, 'ls\r'], 'ls\rls\r'],
  ['Ctrl-C ends the lost line too', ['vi', DROP, RETURN, PAUSE, '\x03', 'ls\r'], 'vils\r'],
  ['nothing at an empty prompt', ['ls\r', PAUSE, DROP, RETURN, 'ls\r'], 'ls\rls\r'],
  ['nothing after a new beginning', ['vi', PAUSE, DROP, RECONNECT, 'ls\r'], 'vils\r'],
  ['nothing after a quick one', ['exit\r', DROP, RECONNECT, 'ls\r'], 'exit\rls\r'],
  ['what was typed before an answer', ['ls\r', PAUSE, DROP, 'pw', PAUSE, ANSWER, RETURN, 'id\r'], 'ls\rid\r'],
  ['what is typed through one', ['ls\r', PAUSE, DROP, 'rm -r', ANSWER, RETURN, ' /tmp\r', PAUSE, 'ls\r'], 'ls\rls\r'],
  ['the end in front of the prompt', ['cd /tmp && ', DROP, RETURN, PROMPT, PAUSE, 'rm *\r', 'ls\r'], 'cd /tmp && ls\r'],
  ['nothing that is begun there', ['cd /tm', DROP, RETURN, PROMPT, LONG_PAUSE, 'ls\r'], 'cd /tmls\r'],
  ['what is typed there without a pause', ['cd ', DROP, 'x', RETURN, PROMPT, PAUSE, 'y', PAUSE, 'z'], 'cd '],
  ['nothing in tmux', ['cd /tm', DROP, RETURN, PROMPT, TMUX, 'p\r'], 'cd /tmp\r'],
  ['a line of tmux with a gap', ['rm a', DROP, 'b', RETURN, PROMPT, TMUX, 'c\r'], 'rm a'],
  ['such a line after another drop', ['rm a', DROP, 'b', RETURN, DROP, RETURN, PROMPT, TMUX, 'c\r'], 'rm a'],
  ['reports of the terminal are no keys', ['vi', DROP, RETURN, '\x1b[I', PAUSE, '\r', 'ls'], 'vi\x1b[Ils'],
])('%s is dropped', (_, steps, arrived) => {
  const told: boolean[] = []
  const line = new TypedLine((isCut) => told.push(isCut))
  let hasStream = true
  let sent = ''
  for (const step of steps) {
    if (step === PAUSE) vi.advanceTimersByTime(TYPING_PAUSE_MS)
    else if (step === LONG_PAUSE) vi.advanceTimersByTime(NEW_LINE_PAUSE_MS)
    else if (step === PROMPT) line.beginAtPrompt()
    else if (step === TMUX) line.goOn()
    else if (step === ANSWER) line.beginAfterAnswer()
    else if (step === DROP) {
      line.cut(false)
      // Keys typed from here until the return are lost, and each restarts the typing pause.
      hasStream = false
    } else if (step === RETURN || step === RECONNECT) {
      if (step === RECONNECT) line.beginAnew()
      hasStream = true
    } else
      for (const key of step.match(/\x1b\[I|[^]/g)!) if (line.take(key, { hasStream, isShared: false })) sent += key
  }
  expect(sent).toBe(arrived)
  // Listeners hear only changes, so the calls must alternate, beginning with true.
  expect(told).toEqual(told.map((_cut, at) => at % 2 === 0))
})

test('a line of several sessions goes on after one of them was reconnected by hand', () => {
  const line = new TypedLine(() => {})
  const shared = { hasStream: true, isShared: true }
  line.take('cd /tmp && ', shared)
  // With the typing pause over before the cut, only the unfinished line holds keys back, and Enter
  // alone ends that. Otherwise "ls" would be dropped too.
  vi.advanceTimersByTime(TYPING_PAUSE_MS)
  line.cut(false)
  line.beginAnew()
  expect([line.take('rm *', shared), line.take('\r', shared), line.take('ls', shared)]).toEqual([false, false, true])
})

test('however long the person has paused, the end of a line of several sessions does not reach one that has lost it', () => {
  const [source, other] = [new TypedLine(() => {}), new TypedLine(() => {})]
  const shared = { hasStream: true, isShared: true }
  const reachesOther = (keys: string) => {
    // `follow` must see the source before it takes the same keys. Afterwards "echo " would already
    // count as begun there, and the other session would be refused its beginning.
    const isTaken = other.follow(keys, source, source.isStarted) && other.take(keys, shared)
    source.take(keys, shared)
    return isTaken
  }
  expect(reachesOther('echo ')).toBe(true)
  vi.advanceTimersByTime(TYPING_PAUSE_MS)
  other.cut(false)
  other.beginAtPrompt()
  // This wait lifts the cut and gives the other session a new line id, so from here `follow` alone
  // refuses "reboot" and its Enter.
  vi.advanceTimersByTime(NEW_LINE_PAUSE_MS)
  expect([reachesOther('reboot'), reachesOther('\r'), reachesOther('ls')]).toEqual([false, false, true])
})
