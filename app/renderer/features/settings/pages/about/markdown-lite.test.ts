/*
 * Pins down how the parser splits text into blocks and how inline marks are reduced to plain text.
 */
import { expect, test } from 'vitest'
import { inlineText, parseMarkdownLite } from './markdown-lite.ts'

test('a block ends the previous one, and everything else is paragraph text', () => {
  // One input packs in the edge cases: mixed line endings, a '#' without a space, a table line
  // without a delimiter below it, an escaped pipe, an empty cell, and a code fence that is never
  // closed and so runs to the end.
  const text =
    '## Title\r\n#word\n | a |\n<!-- note -->\n  * item\n| Name | Licence |\n|--|:-:|\n| a\\|b | OFL |\n| c | |\nend\n```js\n**x**\n\n# y'
  expect(parseMarkdownLite(text)).toEqual([
    { kind: 'heading', level: 2, text: 'Title' },
    { kind: 'paragraph', text: '#word | a |' },
    { kind: 'bullet', text: 'item' },
    { kind: 'row', title: 'a|b', fields: [{ label: 'Licence', value: 'OFL' }] },
    { kind: 'row', title: 'c', fields: [] },
    { kind: 'paragraph', text: 'end' },
    { kind: 'code', text: '**x**\n\n# y' },
  ])
})

test.each([
  ['[docs](https://a.example)', 'docs (https://a.example)'],
  ['[link](https://a.example) <https://b.example>', 'https://a.example https://b.example'],
  ['[here](./file)', 'here'],
  ['2*3*4 *one* **two** `three` _four_', '2*3*4 one two three _four_'],
])('%s as plain text is %s', (marked, plain) => expect(inlineText(marked)).toBe(plain))
