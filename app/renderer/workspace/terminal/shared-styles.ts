import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** The widget numbers its terminals, and the number stands in their selectors and in the names of their animations. */
const NUMBERED = /(xterm-dom-renderer-owner-|blink_[a-z]+_)\d+/g
/** In place of the number. */
const ANY_LOOK = 'any-look'
/** The rules for the scroll bar have no number, and would apply to all terminals. */
const SCROLL_BAR = '.xterm .xterm-scrollable-element'
/**
 * This rule has the same colour as that for an unfocused terminal, but makes the browser restyle every row when the
 * focus changes.
 */
const FOCUSED_SELECTION_RULE = /[^{}]+\.focus \.xterm-selection div \{[^}]*\}/

interface Look {
  rules: string
  className: string
  sheet: HTMLStyleElement
  terminals: number
}

/** By their rules. */
const looks = new Map<string, Look>()
let lastLook = 0

/**
 * Makes terminals that look alike share their rules. The widget would make 800 for each, and the browser goes through all
 * of them whenever some are added, which is most of the time in which a new terminal opens beside 75 others. Returns the
 * function that ends it.
 */
export function shareStyles(terminal: Terminal): () => void {
  const { renderer } = innerParts(terminal)
  const element = terminal.element!
  const injectCss = renderer._injectCss.bind(renderer)
  const own = [...element.querySelectorAll('style')]
  let look: Look | undefined

  function change(next?: Look): void {
    if (next === look) return
    if (next) {
      next.terminals++
      element.classList.add(next.className)
    }
    if (look) {
      element.classList.remove(look.className)
      if (--look.terminals === 0) removeLook(look)
    }
    look = next
  }
  const update = () => change(lookWith(own.map(({ textContent }) => textContent).join('\n')))

  // Outside the page, its rules are only text.
  for (const sheet of own) sheet.remove()
  renderer._injectCss = (colours) => {
    injectCss(colours)
    // The scroll bar's colours follow those of the text.
    queueMicrotask(() => look && update())
  }
  update()
  return () => change()
}

function lookWith(css: string): Look {
  const rules = css
    .replace(FOCUSED_SELECTION_RULE, '')
    .replace(NUMBERED, `$1${ANY_LOOK}`)
    .replaceAll(SCROLL_BAR, `.xterm-dom-renderer-owner-${ANY_LOOK} .xterm-scrollable-element`)
  const known = looks.get(rules)
  if (known) return known
  const name = `look-${++lastLook}`
  const sheet = document.createElement('style')
  sheet.textContent = rules.replaceAll(ANY_LOOK, name)
  // After the widget's general rules.
  document.body.append(sheet)
  const look = { rules, className: `xterm-dom-renderer-owner-${name}`, sheet, terminals: 0 }
  looks.set(rules, look)
  return look
}

function removeLook({ rules, sheet }: Look): void {
  looks.delete(rules)
  sheet.remove()
}
