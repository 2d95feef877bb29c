/*
 * Checks the theme file reader through its one public function, with files built in memory. The
 * cases cover both formats: which colours are kept, how the theme gets its name and id, and which
 * message each refused file produces.
 */
import { expect, test } from 'vitest'
import { readThemeFile } from './theme-file.ts'

const read = (name: string, text: string) => readThemeFile(new File([text], name))
/**
 * The line breaks and spaces between tags are deliberately uneven, since the reader has to accept
 * whitespace there.
 */
const entry = (name: string, red: string, green = '0', blue = '0') =>
  `<key>${name} Color</key>\n<dict><key>Blue Component</key><real>${blue}</real><key>Color Space</key><string>sRGB</string>
  <key>Green Component</key> <real> ${green}</real><key>Red Component</key><real>${red}</real></dict>`

test('a colour preset gives its valid colours, the last one for each name, and is named after its file', async () => {
  // Background: 1.2 is limited to 1 and gives ff, 0.5 × 255 = 127.5 rounds to 128, or 80, and -0.1
  // gives 00. The `x` entry is no number, so the Foreground before it stays. No field belongs to
  // Ansi 16.
  const entries = [
    entry('Background', '1.2', '0.5', '-0.1'),
    entry('Foreground', '0'),
    entry('Foreground', '1'),
    entry('Foreground', 'x'),
    entry('Ansi 9', '5e-1'),
    entry('Ansi 16', '1'),
  ]
  expect(await read('Night.ITERMCOLORS', `<plist><dict>${entries.join('')}</dict></plist>`)).toEqual({
    id: expect.stringMatching(/^custom-/),
    name: 'Night',
    background: '#ff8000',
    foreground: '#ff0000',
    brightRed: '#800000',
  })
})

test.each([
  ['a.json', ' Own ', 'Own'],
  ['a.json', ' ', 'a'],
  ['.json', undefined, 'Imported theme'],
  ['a.json', 'n'.repeat(99), 'n'.repeat(64)],
])('%s with the name %j gets a new id, and unknown keys are dropped', async (file, name, wanted) => {
  // `banana` passes: reading a file does not check that a JSON colour is a real one.
  const colours = { foreground: 'banana', background: '#000' }
  const draft = await read(file, JSON.stringify({ ...colours, name, id: 'theirs', author: 'x' }))
  expect(draft).toEqual({ ...colours, name: wanted, id: expect.stringMatching(/^custom-/) })
})

// The unclosed case has 58,000 × 18 = 1,044,000 characters, just under the size limit, so it
// reaches the parser.
test.each([
  ['broken.json', 'not valid JSON', '{'],
  ['list.json', 'does not match', '[]'],
  ['null.txt', 'does not match', '{"foreground":"a","background":"b","cursor":null}'],
  ['half.itermcolors', 'Missing Background Color', entry('Background', '0')],
  ['unclosed.itermcolors', 'Missing Background Color', '<key>a</key><dict>'.repeat(58_000)],
  ['huge.json', 'larger than 1 MiB', ' '.repeat(2 ** 20 + 1)],
])('%s is refused: %s', (file, message, text) => expect(read(file, text)).rejects.toThrow(message))
