import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, vi } from 'vitest'
import { findBrowser } from '../../app/desktop/browser.ts'
import { createShell, type ShellOptions } from '../../app/desktop/chromium-shell.ts'
import type { DesktopShell, ShellWindow, WindowOptions } from '../../app/desktop/desktop-shell.ts'
import { type PrivateDesktop, soon, startDesktop } from './private-desktop.ts'

export const BOUNDS = { x: 40, y: 50, width: 700, height: 500 }

export interface Notes {
  desktop: PrivateDesktop
  shell: DesktopShell
  /** Opens a window, and waits until its page is loaded and has the focus. Closed after the test. */
  open(options?: Partial<WindowOptions>): Promise<ShellWindow>
}

/**
 * Starts a small application on a private desktop for the tests of one file. Its page has the port in the global
 * `notes`. It uses the real browser, with a debugging port for what keys and pointer cannot do.
 */
export function withNotes(page: string, options: Partial<ShellOptions> = {}): Notes {
  const notes = { open } as Notes
  vi.setConfig({ hookTimeout: 60_000, testTimeout: 90_000 })

  beforeAll(async () => {
    const desktop = (notes.desktop = await startDesktop())
    await desktop.install('chromium', `exec "${findBrowser()}" --remote-debugging-port=0 "$@"`)
    await writeFile(join(desktop.home, 'index.html'), `<!doctype html><meta charset="utf-8">${page}`)
    notes.shell = createShell({ name: 'notes', resources: desktop.home, ...options })
    await notes.shell.start({
      pageRoot: desktop.home,
      entry: 'index.html',
      bridgeScript: '(port) => { globalThis.notes = port }',
      // Allows everything, so that restrictions come from the desktop layer itself.
      policy: "default-src * 'unsafe-inline'; img-src data: notes-file:; media-src notes-file:",
      allowedPermissions: ['clipboard-sanitized-write'],
    })
  })

  afterAll(async () => {
    const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
    notes.shell.quit()
    await vi.waitFor(() => expect(exit).toHaveBeenCalled(), 20_000)
    exit.mockRestore()
    await notes.desktop.end()
    vi.resetConfig()
  })

  return notes

  async function open(options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
    const usual = { bounds: BOUNDS, min: { width: 300, height: 200 }, title: 'Notes', background: '#202020', query: {} }
    const window = await notes.shell.createWindow({ ...usual, chrome: 'system', ...options })
    onTestFinished(async () => {
      window.destroy()
      await vi.waitFor(() => expect(notes.shell.windows()).not.toContain(window), 20_000)
    })
    await next(window, 'ready')
    await soon(() => window.state().focused).toBe(true)
    // The browser passes on no input before the first frame.
    await window.run('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))')
    return window
  }
}

export function next(window: ShellWindow, event: 'ready' | 'closed' | 'contextMenu'): Promise<void> {
  return new Promise((resolve) => window.on(event, resolve))
}
