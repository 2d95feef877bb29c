/*
 * Draws the button that opens the application's menu and lets F10 or a lone Alt open and close the
 * same menu. The entries come from the main process through app.menu, are fetched again when the
 * language or the blocked state changes, and are turned into menu entries only while the menu is
 * open. Choosing an entry sends its id back through app.menuRun. Before the menu opens, the
 * focused element is noted, so that closing can hand the focus back to it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { MenuLeaf, MenuNode } from '#contract/ipc/views/menu'
import { invoke } from '../bridge.ts'
import { eventToAccelerator, formatAccelerator } from '../commands/accelerators.ts'
import { isInTerminal, keepsItsKeys, shortcutOf, takeKey } from '../commands/shortcuts.ts'
import { i18n } from '../i18n/i18n.ts'
import { IconButton } from '../kit/controls/IconButton.tsx'
import { MenuIcon } from '../kit/icons.tsx'
import type { MenuEntry } from '../kit/layers/menu-entries.ts'
import { Menu } from '../kit/layers/Menu.tsx'
import { dialogOpen } from '../kit/layers/key-target.ts'
import { ignoreFailure } from '../state/subscriptions.ts'
import { useIsAppBlocked } from '../state/lock.ts'
import { currentSettings } from '../state/settings.ts'

/** The application's menu, for systems without a menu bar. */
export function AppMenu({ platform }: { platform: string }) {
  const { t } = useTranslation()
  const isAppBlocked = useIsAppBlocked()
  const model = useMenuModel(isAppBlocked)
  const [isOpen, setOpen] = useState(false)
  // Closing during render means that a blocked application never shows the menu, and that it does
  // not reappear once the block ends. The isOpen check stops the render from repeating forever.
  if (isAppBlocked && isOpen) setOpen(false)

  // Copy, Cut and Select all act on what had the focus before the menu opened.
  const prior = useRef<HTMLElement>(null)
  function notePrior(): void {
    const focused = document.activeElement
    // Noted only while closed, because an open menu holds the focus itself and would overwrite the
    // real target. The body counts as no focus and gives null.
    if (!isOpen) prior.current = focused instanceof HTMLElement && focused !== document.body ? focused : null
  }

  // An effect event reads the isOpen and isAppBlocked of the latest render, although the listeners
  // are attached just once.
  const onMenuKey = useEffectEvent((event: KeyboardEvent) => {
    if (isAppBlocked || dialogOpen() || keepsItsKeys(event.target)) return
    takeKey(event)
    notePrior()
    setOpen(!isOpen)
  })
  useEffect(() => listenForMenuKeys((event) => onMenuKey(event)), [])

  return (
    <Menu
      open={isOpen}
      onOpenChange={setOpen}
      items={isOpen ? appMenuEntries(model, platform) : []}
      returnFocus={() => prior.current}
      trigger={
        <IconButton
          size="sm"
          label={t('titleBar.menu')}
          aria-keyshortcuts="Alt F10"
          className="text-muted"
          onPointerDown={notePrior}
          onKeyDown={notePrior}
        >
          <MenuIcon />
        </IconButton>
      }
    />
  )
}

function useMenuModel(isAppBlocked: boolean): MenuNode[] {
  const { language } = useTranslation().i18n
  const [model, setModel] = useState<MenuNode[]>([])
  useEffect(() => {
    // An answer that arrives after the language or the blocked state has changed is dropped, so a
    // slow old request cannot overwrite the newer labels.
    let isWanted = true
    // Nothing is requested while blocked. The end of the block changes a dependency, which fetches
    // the model then.
    if (!isAppBlocked) ignoreFailure(invoke('app.menu').then((answer) => isWanted && setModel(answer)))
    return () => void (isWanted = false)
  }, [language, isAppBlocked])
  return model
}

/** Outside terminals, calls back for F10, and for Alt that was pressed and released with nothing in between. */
function listenForMenuKeys(onKey: (event: KeyboardEvent) => void): () => void {
  // One signal removes all the listeners below at once.
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  let isAltAlone = false

  function onKeyDown(event: KeyboardEvent): void {
    // Alt down, x down, Alt up: x clears the flag, so releasing Alt does nothing. Repeats of a
    // held Alt are skipped, or they would set the flag again after a pointer movement had cleared
    // it.
    if (event.key !== 'Alt') isAltAlone = false
    else if (!event.repeat) isAltAlone = !event.ctrlKey && !event.shiftKey && !event.metaKey
    // An action may have the key.
    if (eventToAccelerator(event) === 'F10' && !event.repeat && !event.defaultPrevented && !isInTerminal(event.target))
      onKey(event)
  }
  function onKeyUp(event: KeyboardEvent): void {
    if (event.key === 'Alt' && isAltAlone && !isInTerminal(event.target)) onKey(event)
    isAltAlone = false
  }
  const cancel = () => (isAltAlone = false)

  addEventListener('keydown', onKeyDown, options)
  addEventListener('keyup', onKeyUp, options)
  // A window manager moves, resizes and switches windows with Alt and the pointer.
  for (const type of ['pointerdown', 'pointermove', 'wheel']) addEventListener(type, cancel, options)
  // Switching windows with Alt can leave the release unheard, so leaving the window cancels too.
  // This one must not use capture: it would then also hear the blur of elements inside the page.
  addEventListener('blur', cancel, { signal: listening.signal })
  return () => listening.abort()
}

/**
 * Separators have no id in the model, so they get one from their parent and position: the second
 * top-level entry becomes "m-sep-1", and the same place inside "menu:file" becomes
 * "menu:file-sep-1".
 */
function appMenuEntries(model: MenuNode[], platform: string, path = 'm'): MenuEntry[] {
  return model.map((node, at) => {
    if (node.kind === 'separator') return { id: `${path}-sep-${at}`, type: 'separator' }
    if (node.kind !== 'submenu') return leafEntry(node, platform)
    return { id: node.id, label: node.label, submenu: appMenuEntries(node.submenu, platform, node.id) }
  })
}

function leafEntry(leaf: MenuLeaf, platform: string): MenuEntry {
  // An action shows the shortcut from the settings and ignores the accelerator in the model, so a
  // key the person changed or removed is shown correctly. Other entries have only the model's
  // accelerator.
  const accelerator = leaf.kind === 'action' ? shortcutOf(currentSettings(), leaf.actionId) : (leaf.accelerator ?? '')
  return {
    id: leaf.id,
    label: leaf.label,
    shortcut: formatAccelerator(accelerator, platform),
    description: leaf.kind === 'role' && leaf.role === 'paste' ? i18n.t('common:titleBar.pasteHint') : undefined,
    onSelect: () => ignoreFailure(invoke('app.menuRun', { id: leaf.id })),
  }
}
