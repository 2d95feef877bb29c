/*
 * Draws nested menus on one sheet of the layer and turns pointer and keys into a single answer.
 * `levels` is the stack of open menus, from the first to the deepest submenu, and keys act on the
 * deepest. Both kinds of input go through `highlight`, which closes what lies below a level, and
 * `choose`, which then opens a submenu or ends the sheet. The hover timer and `isArmed` are shared
 * by all levels.
 */
import type { Layer, Sheet } from './layer.ts'

export interface DrawnEntry {
  kind: 'item' | 'separator' | 'submenu'
  id: number
  label: string
  keys: string
  isEnabled: boolean
  /**
   * Undefined means an entry without a switch; false still draws as a switch that is off.
   */
  isChecked?: boolean
  items: DrawnEntry[]
}

/** A menu with its corner at a point. The sheet's answer is the id of the chosen entry. */
export function showMenu({ make, open }: Layer, entries: DrawnEntry[], at: { x: number; y: number }): Sheet {
  interface Row {
    entry: DrawnEntry
    element: HTMLElement
  }
  interface Level {
    list: HTMLElement
    /** The entries that can be chosen. */
    rows: Row[]
    /**
     * In a level with an open submenu, this is the row that the submenu belongs to.
     */
    current?: Row
  }

  const MARGIN = 6
  /** On its way to a submenu the pointer crosses other rows, which must not close it at once. */
  const HOVER_MS = 160
  /** The button that opened the menu chooses on release only after it has been moved this far. */
  const STEADY_PX = 6

  const sheet = open('menus', onKey)
  const levels: Level[] = []
  let hoverTimer = 0
  let isArmed = false

  const dismiss = () => sheet.end(null)
  const listening = new AbortController()
  // The layer withholds focus events of elements while a sheet is open, but lets the window's own
  // blur through.
  for (const type of ['blur', 'resize']) addEventListener(type, dismiss, { signal: listening.signal })
  void sheet.answer.then(() => listening.abort())
  sheet.dialog.onpointerdown = ({ target }) => (target === sheet.dialog ? dismiss() : (isArmed = true))
  // Opened at (100, 100), a move to (104, 104) is 5.7 px and does not count; (105, 104) is 6.4 px
  // and does. Once set, it stays set.
  sheet.dialog.onpointermove = ({ x, y }) => (isArmed ||= Math.hypot(x - at.x, y - at.y) > STEADY_PX)
  // A press would otherwise move the focus away from the highlighted row.
  sheet.dialog.onmousedown = (event) => event.preventDefault()
  openLevel(entries, new DOMRect(at.x, at.y))
  return sheet

  /** Right of `beside`, or left of it where there is no room. */
  function openLevel(items: DrawnEntry[], beside: DOMRect): Level {
    const list = make('div', { className: 'menu', role: 'menu', tabIndex: -1 })
    const level: Level = { list, rows: [] }
    list.classList.toggle(
      'switches',
      items.some(({ isChecked }) => isChecked !== undefined),
    )
    list.append(...items.map((entry) => drawEntry(entry, level)))
    // A level with an open submenu keeps its highlight when the pointer leaves, and the submenu is
    // not closed by a pending timer.
    list.onpointerleave = () => {
      clearTimeout(hoverTimer)
      if (level === levels.at(-1)) highlight(level)
    }
    levels.push(level)
    sheet.dialog.append(list)
    // The list has a size only once it is in the open dialog, so it is measured after being
    // appended.
    const { offsetWidth: width, offsetHeight: height } = list
    // In a window 1000 wide, a menu of 200 beside a row from 700 to 850 would need 1056, so it
    // goes left, to 500.
    const left = beside.right + width + MARGIN > innerWidth ? beside.left - width : beside.right
    list.style.left = `${Math.max(MARGIN, left)}px`
    // A menu of 300 at 600 in a window 800 high moves up to 494. The style limits the height to
    // the window less 12px, twice `MARGIN`, so change both together.
    list.style.top = `${Math.max(MARGIN, Math.min(beside.top, innerHeight - height - MARGIN))}px`
    list.focus()
    return level
  }

  function drawEntry(entry: DrawnEntry, level: Level): HTMLElement {
    if (entry.kind === 'separator') return make('hr', {})
    const role = entry.isChecked === undefined ? 'menuitem' : 'menuitemcheckbox'
    const element = make('div', { className: 'row', role, tabIndex: -1 }, make('span', {}, entry.label))
    if (entry.keys) element.append(make('kbd', {}, entry.keys))
    if (entry.isChecked !== undefined) element.ariaChecked = String(entry.isChecked)
    if (entry.kind === 'submenu') element.ariaHasPopup = 'menu'
    // A disabled entry returns before it joins `rows` or gets handlers, so neither keys nor
    // pointer can choose it.
    if (!entry.isEnabled) return Object.assign(element, { ariaDisabled: 'true' })
    const row = { entry, element }
    level.rows.push(row)
    element.onpointermove = () => hover(level, row)
    element.onpointerup = ({ isTrusted }) => isTrusted && isArmed && choose(level, row)
    return element
  }

  function hover(level: Level, row: Row): void {
    const isCrossing = level !== levels.at(-1)
    // Back on the row that owns the submenu, the pending close is cancelled. In the deepest level
    // the timer must run on, or small moves would keep delaying a submenu.
    if (level.current === row) return isCrossing ? clearTimeout(hoverTimer) : undefined
    clearTimeout(hoverTimer)
    if (!isCrossing) highlight(level, row)
    hoverTimer = setTimeout(() => (row.entry.kind === 'submenu' ? choose(level, row) : highlight(level, row)), HOVER_MS)
  }

  /** Also closes the submenus below this level. */
  function highlight(level: Level, row?: Row): void {
    // `level` must still be in `levels`: an index of -1 would remove every menu.
    for (const { list } of levels.splice(levels.indexOf(level) + 1)) list.remove()
    level.current?.element.classList.remove('current')
    level.current = row
    row?.element.classList.add('current')
    const focused = row?.element ?? level.list
    focused.focus()
  }

  /** Returns the submenu that it opened, if any. */
  function choose(level: Level, row: Row): Level | undefined {
    clearTimeout(hoverTimer)
    // This closes a submenu already open from this row, so choosing it twice does not stack two.
    highlight(level, row)
    if (row.entry.kind !== 'submenu') {
      sheet.end(row.entry.id)
      return
    }
    const { x, y, width } = row.element.getBoundingClientRect()
    // The 5 is the menu's 1px border and 4px padding: for a row at 200 the submenu starts at 195,
    // and its first row is at 200 again.
    return openLevel(row.entry.items, new DOMRect(x, y - 5, width))
  }

  function onKey({ key }: KeyboardEvent): void {
    // A hover still pending would otherwise undo what the key does.
    clearTimeout(hoverTimer)
    const [level, parent] = [levels.at(-1), levels.at(-2)]
    if (!level) return
    const { rows, current } = level
    // With -1 for no current row, ArrowDown goes to (-1 + 1) = 0, the first, and ArrowUp to 0 - 1
    // = -1, the last. Both wrap at the ends.
    const place = current ? rows.indexOf(current) : -1
    if (key === 'ArrowDown') highlight(level, rows[(place + 1) % rows.length])
    else if (key === 'ArrowUp') highlight(level, rows.at(Math.max(place, 0) - 1))
    else if (key === 'Home') highlight(level, rows[0])
    else if (key === 'End') highlight(level, rows.at(-1))
    else if (parent && (key === 'ArrowLeft' || key === 'Escape')) highlight(parent, parent.current)
    else if (['Escape', 'Tab', 'Alt', 'F10'].includes(key)) dismiss()
    else if (key === 'Enter' || key === ' ' || (key === 'ArrowRight' && current?.entry.kind === 'submenu')) {
      // Opened by key, a submenu starts on its first row; opened by pointer, it starts with none.
      const submenu = current && choose(level, current)
      if (submenu) highlight(submenu, submenu.rows[0])
    } else if (key.length === 1) {
      // The search starts behind the current row and then wraps. With Copy, Cut and Paste,
      // pressing C on Copy finds Cut, and pressing it again finds Copy. Without a match the
      // current row stays.
      const following = [...rows.slice(place + 1), ...rows]
      highlight(
        level,
        following.find(({ entry }) => entry.label.toLowerCase().startsWith(key.toLowerCase())) ?? current,
      )
    }
  }
}
