/*
 * Runs the announcer on a real terminal widget under a fake clock and compares the text in the
 * widget's live region with the expected speech. Each test gets its terminal from openTerminal,
 * then presses keys, prints what a program would answer and collects what was said. Printing also
 * moves the clock and collecting empties the region, so the order of these calls decides what a
 * reading holds.
 */
import { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useScreenReader } from '../../state/screen-reader.ts'
import { speakToScreenReader } from './announcer.ts'

/**
 * An empty key means that the output comes by itself, and a missing third entry that nothing may
 * be spoken.
 */
type Step = [key: string, output: string, spoken?: string]

/**
 * The final line break moves the cursor on, so numbers(9) leaves it on the tenth and bottom row,
 * where the pager prints its colon.
 */
const numbers = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}\r\n`).join('')
/**
 * Ends with the cursor on the bottom row, so the editor case appends a move to row 3.
 */
const EDITOR = '\x1b[?1049h\x1b[H\x1b[JEditor\r\n\r\nfirst line\r\nsecond line\x1b[10;1HHelp'

/** Each key, what the program prints then, and what is spoken. */
const CASES: Record<string, Step[]> = {
  'output is spoken once, and a question in its pieces': [
    ['', 'one\r\n', 'one'],
    ['', 'two\r\nGo on? ', 'two\nGo on?'],
    ['', '[y/N] ', '[y/N]'],
  ],
  'of much output only its end is spoken': [
    ['', numbers(30) + 'Delete everything? [y/N] ', 'Last lines:\n29\n30\nDelete everything? [y/N]'],
  ],
  'what a person types is not repeated': [
    ['', '$ ', '$'],
    ['l', 'l'],
    ['s', 's'],
    ['Enter', '\r\nfile\r\n$ ', 'file\n$'],
  ],
  'a shell completes, edits and recalls a line': [
    ['', '$ ', '$'],
    ['c', 'c'],
    ['Tab', 'at file', 'at file'],
    ['ArrowLeft', '\b', 'e'],
    ['Home', '\r\x1b[2C', 'c'],
    ['ArrowUp', '\x1b[Kls -l', 'ls -l'],
    ['Backspace', '\b\x1b[K', 'l'],
    ['ArrowUp', '\r\x1b[Kother$ cat', 'other$ cat'],
  ],
  'an editor says the line or the character to which the cursor goes': [
    ['', EDITOR + '\x1b[3;1H', 'Editor\n\nfirst line'],
    ['ArrowDown', '\x1b[4;1H\x1b[10;6H2,1\x1b[4;1H', 'second line'],
    ['ArrowRight', '\x1b[C', 'e'],
    ['x', 'xecond line\x1b[4;3H'],
    ['ArrowDown', '\x1b[5;1H', 'blank'],
    ['ArrowDown', '\x1b[6;1H', 'blank'],
    ['k', '\x1b[3;1H\x1b[10;6H1,1\x1b[3;1H', 'first line'],
    ['Enter', '\x1b[10;1H\x1b[KSaved\x1b[3;1H', 'Saved'],
  ],
  'a pager says what a key brings into sight': [
    ['', '\x1b[?1049h\x1b[H\x1b[J' + numbers(9) + ':', '1\n2\n3\n4\n5\n6\n7\n8\n9\n:'],
    ['ArrowDown', '\r\x1b[Knext\r\n:', 'next\n:'],
    ['ArrowUp', '\x1b[H\x1bMbefore\x1b[10;1H\x1b[K:', 'before'],
  ],
  'a program that draws its whole screen again by itself is silent': [
    ['', '\x1b[?1049h\x1b[H\x1b[Jload 1\r\n\r\n', 'load 1'],
    ['', '\x1b[Hload 2\r\n\r\n'],
    ['', '\x1b[?1049l\x1b[Hload 1\r\nlast 1', 'load 1\nlast 1'],
    ['', '\x1b[Hload 2\r\nlast 2'],
  ],
  'a question is spoken even if a program like tmux has drawn the screen around it again': [
    ['', '\x1b[?1049h\x1b[H\x1b[Jone\r\ntwo\r\n', 'one\ntwo'],
    ['', '\x1b[Htwo\x1b[K\r\nthree\x1b[K\r\nGo on? ', 'Go on?'],
  ],
  'no secret is spoken, even if the program shows it': [
    ['', 'PIN: ', 'PIN:'],
    ['', '1'],
    ['', '2'],
    ['ArrowLeft', '\b'],
    ['Enter', '\r\nwelcome', 'welcome'],
    ['', '\x1b[?1049h\x1b[HPIN: ', 'PIN:'],
    ['', '1'],
    ['Enter', '2\r\nwelcome', 'welcome'],
  ],
}

test.each(Object.entries(CASES))('%s', (_name, steps) => {
  const { press, print, spoken } = openTerminal()
  const heard = steps.map(([key, output]) => {
    if (key) press(key)
    print(output)
    return spoken()
  })
  expect(heard).toEqual(steps.map(([, , text = '']) => text))
})

test('a log that is faster than a voice is read in order, and never long behind', () => {
  const { press, print, spoken } = openTerminal()
  const heard: string[] = []
  for (let line = 1; line <= 200; line++) {
    // The first line has 27 characters, which count as 810 ms of speech, so about four more arrive
    // while it is read.
    print(`a line of the log, number ${line}\r\n`, 200)
    heard.push(spoken())
  }
  const lines = heard.join('\n').match(/\d+/g)!.map(Number)
  // Numbers may be missing, since a flood is cut to its last lines, but a repeat or a step back
  // fails.
  expect(lines).toEqual([...new Set(lines)].sort((one, other) => one - other))
  expect(lines.at(-1)).toBeGreaterThan(100)
  // A key ends what the reader says.
  press('Enter')
  // The key has reset the speaking time, so one second outlasts even the flood pause of 700 ms.
  print('$ ', 1000)
  expect(spoken()).toMatch(/number 200\n\$$/)
})

test('whoever comes to a terminal hears what is new, else the line of its cursor', () => {
  // The button needs the widget's class, because focus outside such an element does not silence
  // the announcer.
  const { focus, print, spoken } = openTerminal()
  const otherPane = document.body.appendChild(document.createElement('button'))
  otherPane.className = 'xterm'
  onTestFinished(() => otherPane.remove())
  print('$ ')
  const heard = [spoken()]
  for (const [element, output] of [
    [otherPane, 'done\r\n$ '],
    [{ focus }, ''],
    [otherPane, ''],
    [{ focus }, ''],
  ] as const) {
    element.focus()
    print(output)
    heard.push(spoken())
  }
  expect(heard).toEqual(['$', '', 'done\n$', '', '$'])
})

test('only rows that have changed are written for the reader again', () => {
  const { print, rows } = openTerminal()
  print(EDITOR)
  // Writing a row replaces its text node even if the text stays the same, so comparing nodes
  // reveals needless writes.
  const before = rows().map(({ firstChild }) => firstChild)
  print('\x1b[10;1H\x1b[KSaved\x1b[3;1H')
  expect(rows().filter(({ firstChild }, index) => firstChild !== before[index])).toEqual([rows()[9]])
  expect(rows()[9]!.textContent).toBe('Saved')
})

test('a reader that is started later hears what comes from then on', () => {
  const { print, spoken, setReader } = openTerminal()
  setReader(false)
  print('before\r\n')
  // The announcer starts afresh here and takes the cursor's present line as already known.
  setReader(true)
  print('after\r\n')
  expect(spoken()).toBe('after')
})

function openTerminal() {
  // The announcer waits for rendered frames and measures speech with performance.now(), so these
  // must advance together with the timeouts.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'performance', 'requestAnimationFrame', 'cancelAnimationFrame'],
  })
  useScreenReader.setState(true)
  const terminal = new Terminal({ cols: 40, rows: 10 })
  const element = document.body.appendChild(document.createElement('div'))
  terminal.open(element)
  const stop = speakToScreenReader(terminal)
  onTestFinished(() => {
    // This unsubscribes from the store first, so the reset below cannot reach a disposed terminal.
    stop()
    terminal.dispose()
    element.remove()
    useScreenReader.setState(false)
    vi.useRealTimers()
  })
  return {
    press: (key: string) => terminal.textarea!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })),
    print: (output: string, milliseconds = 5000): void => {
      terminal.write(output)
      vi.advanceTimersByTime(milliseconds)
    },
    /** What was said since the last call. */
    spoken: (): string => {
      const region = element.querySelector('[aria-live]')!
      const text = region.textContent
      // Without this, silence would return the previous text, and the second "blank" in the editor
      // case would carry the extra space that marks a repetition.
      region.replaceChildren()
      return text
    },
    focus: () => terminal.focus(),
    rows: () => Array.from(element.querySelectorAll('[role=listitem]')),
    setReader: (isRunning: boolean) => useScreenReader.setState(isRunning, true),
  }
}
