/*
 * Opens real terminals in the page and checks shareStyles() from outside, by the number of style
 * sheets and the computed colours. Both a text colour and the scroll bar's are read, since their
 * rules are told apart in different ways.
 */
import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { shareStyles } from './shared-styles.ts'

async function openTerminal(red: string) {
  const element = document.body.appendChild(document.createElement('div'))
  const terminal = new Terminal({ cols: 20, rows: 2, theme: { red, scrollbarSliderBackground: red } })
  terminal.open(element)
  const stop = shareStyles(terminal)
  await new Promise<void>((done) => terminal.write('\x1b[31mred\x1b[m', done))
  const colours = () => {
    // Either element may be missing until the widget has drawn, so the callers poll.
    const [text, slider] = [element.querySelector('.xterm-fg-1'), element.querySelector('.slider')]
    return [text && getComputedStyle(text).color, slider && getComputedStyle(slider).backgroundColor]
  }
  const close = () => {
    stop()
    terminal.dispose()
    element.remove()
  }
  return { terminal, colours, close }
}

test('terminals that look alike share their rules, and each keeps its own colours', async () => {
  const count = () => document.styleSheets.length
  const before = count()
  const [first, second, other] = [
    await openTerminal('#aa0000'),
    await openTerminal('#aa0000'),
    await openTerminal('#bb0000'),
  ]
  // One sheet for the two equal themes and one for the third.
  expect(count()).toBe(before + 2)
  const [a, b, c] = ['rgb(170, 0, 0)', 'rgb(187, 0, 0)', 'rgb(204, 0, 0)']
  const shown = () => [first, second, other].map(({ colours }) => colours())
  await expect.poll(shown).toEqual([
    [a, a],
    [a, a],
    [b, b],
  ])

  // The first terminal must move to a new look without taking the second along.
  first.terminal.options.theme = { red: '#cc0000', scrollbarSliderBackground: '#cc0000' }
  await expect.poll(shown).toEqual([
    [c, c],
    [a, a],
    [b, b],
  ])
  for (const { close } of [first, second, other]) close()
  // The last terminal to leave a look removes its sheet.
  expect(count()).toBe(before)
})
