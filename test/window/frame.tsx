/// <reference types="vite/client" />
import { expect, onTestFinished } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import type { InvokePayload } from '#contract/ipc/invoke'
import { defaultSettings } from '#core-model/settings/settings'
import { App } from '../../app/renderer/frame/App.tsx'
import { type WindowChrome, useChromeStore } from '../../app/renderer/frame/chrome.ts'
import type { NavItem } from '../../app/renderer/frame/registry.ts'
import { HostsIcon } from '../../app/renderer/kit/icons.tsx'
import { useToastStore } from '../../app/renderer/kit/layers/toast.ts'
import { setUiScale } from '../../app/renderer/theme/scale.ts'
import { useLockState, useProfileState } from '../../app/renderer/state/lock.ts'
import { usePromptsStore } from '../../app/renderer/state/prompts.ts'
import { queryClient } from '../../app/renderer/state/queries.ts'
import { useSettings } from '../../app/renderer/state/settings.ts'
import { useUiStore } from '../../app/renderer/state/ui.ts'
import { useConnectProgress } from '../../app/renderer/workspace/connect-progress.ts'
import { useWorkspaceDialogs } from '../../app/renderer/workspace/dialogs.ts'
import { useShares } from '../../app/renderer/workspace/share/shares.ts'
import { useSnippetEditor } from '../../app/renderer/workspace/snippets/editor.ts'
import { useWorkspaceStatus } from '../../app/renderer/workspace/status.ts'
import { useTabsStore } from '../../app/renderer/workspace/tabs-store.ts'
import { useTerminalUi } from '../../app/renderer/workspace/terminal-ui.ts'
import '../../app/renderer/theme.css'
import { type Answers, type FakeBridge, installFakeBridge } from './bridge.ts'

/**
 * The lock status that openWindow answers by default, so the frame starts unlocked unless a test
 * brings its own "lock.status".
 */
export const UNLOCKED = { locked: false, hasPin: true, mode: 'pin', failedAttempts: 0 } as const
export const LOCKED = { ...UNLOCKED, locked: true }

/**
 * Opens the whole frame with a simulated main process and loaded settings. Only features that the test registers are
 * there.
 */
export async function openWindow(
  answers: Answers = {},
  { platform = 'linux', ...chrome }: Partial<WindowChrome> & { platform?: string } = {},
): Promise<FakeBridge> {
  // The stores are modules that outlive a test, so they are reset before the frame renders. The
  // chrome must be set after this, or the reset would undo it.
  resetStores()
  useChromeStore.setState({ style: 'frameless', ...chrome })
  // The bridge is in place before the first render. The test's answers are spread last, so they
  // replace the defaults of the same name.
  const main = installFakeBridge(
    { 'settings.get': defaultSettings, 'lock.status': () => UNLOCKED, 'session.target': asTyped, ...answers },
    platform,
  )
  await page.viewport(1200, 700)
  const container = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'root' }))
  const { unmount } = await render(<App platform={platform} />, { container })
  // Vitest runs these callbacks in reverse order, so the frame unmounts before the localStorage is
  // cleared, which resetStores has registered earlier.
  onTestFinished(unmount)
  // Without this wait, a test could act while the settings store still has its initial values.
  await expect.poll(() => useSettings.getState().loaded).toBe(true)
  return main
}

/** Resets all stores, as when a page starts. */
export function resetStores(): void {
  // Puts back the state that a store was created with, so new fields of a store need no change
  // here. A new store does need its own line below.
  const reset = <State,>(store: { getInitialState(): State; setState(state: State): void }) =>
    store.setState(store.getInitialState())
  reset(useChromeStore)
  reset(useConnectProgress)
  reset(useLockState)
  reset(useProfileState)
  reset(usePromptsStore)
  reset(useSettings)
  reset(useShares)
  reset(useSnippetEditor)
  reset(useTabsStore)
  reset(useTerminalUi)
  reset(useToastStore)
  reset(useUiStore)
  reset(useWorkspaceDialogs)
  reset(useWorkspaceStatus)
  // Cached answers would otherwise carry over from the simulated main process of an earlier test.
  queryClient.clear()
  setUiScale('default')
  // Runs at the end of the test and not now, so that entries written before openWindow survive the
  // reset. It also means that this function has to be called within a running test.
  onTestFinished(() => localStorage.clear())
}

/** Accepts what a registration returns, and undoes it after the test. */
export function forThisTest(...undos: (() => void)[]): void {
  // The undos run last to first, after the test has ended, even if it failed.
  for (const undo of undos) onTestFinished(undo)
}

/** A destination whose screen shows "<id> screen". */
export function destination(id: 'hosts' | 'sessions' | 'sftp' | 'forwarding' | 'settings', order: number): NavItem {
  return { id, order, titleKey: `common:nav.${id}`, icon: HostsIcon, component: () => <p>{id} screen</p> }
}

/** Dispatches a key that the test's keyboard cannot press. Returns whether its default was not prevented. */
export function dispatchKey(init: KeyboardEventInit, target: Element = document.activeElement!): boolean {
  // Without `cancelable`, preventDefault would have no effect and the result would always be true.
  // Bubbling lets listeners on outer elements get the key.
  return target.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }))
}

/** Nothing is saved or configured under the typed name. */
function asTyped({ username, address, port }: InvokePayload<'session.target'>) {
  // A missing user name becomes an empty string and a missing port becomes 22, so an address alone
  // gives a complete quick target.
  return { target: { quick: { username: username ?? '', address, port: port ?? 22 } } }
}
