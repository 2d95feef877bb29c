/*
 * Holds the connections of a mounted window: state that follows the main process, bridge events
 * that become prompts, toasts or navigation, named actions, and the keyboard. wireWindow starts
 * them and returns one function that ends them. A key press goes down a fixed chain, from
 * answering and dismissing to app shortcuts, then snippets or the new-window key, and a step that
 * takes it ends the chain.
 */
import type { QueryClient } from '@tanstack/react-query'
import { ACTION_IDS, type ActionId } from '#core-model/settings/shortcuts'
import { on } from '../bridge.ts'
import { eventToAccelerator, normalizeAccelerator, toShortcutPlatform } from '../commands/accelerators.ts'
import { registerAction, runAction } from '../commands/actions.ts'
import { createShortcutDispatcher, keepsItsKeys, mayAct, shortcutOf, takeKey } from '../commands/shortcuts.ts'
import { NEW_WINDOW_ACCELERATOR, openNewWindow, subscribeWindowState } from './chrome.ts'
import { cycleTab, navActionId, navigateTo, openSettingsSection, workspaceVisible } from './navigation.ts'
import { getNav, getNavItems, subscribeRegistry } from './registry.ts'
import { toggleSidebar } from './sidebar-state.ts'
import { applyLanguageChoice, i18n } from '../i18n/i18n.ts'
import { dismissWaiting, enterWaiting, isAnswerKey } from '../kit/layers/AnswerKey.tsx'
import { keepHeldKeys } from '../kit/layers/hold-keys.ts'
import { followKeys, noteQuestionGone } from '../kit/layers/keyboard.ts'
import { keepLostFocus, keepTerminalFocus } from '../kit/layers/lost-focus.ts'
import { sayNextFocus } from '../kit/layers/spoken-focus.ts'
import { toast } from '../kit/layers/toast.ts'
import { toggleFocusedHelp } from '../kit/help/help-scope.ts'
import { followUiScale } from '../theme/scale.ts'
import { followAppLook } from '../theme/theme.ts'
import { stopAll } from '../state/subscriptions.ts'
import { forgetSecretsOnLock } from '../state/kept.ts'
import { followLock, isAppBlocked, onAppUnblocked, reportActivity } from '../state/lock.ts'
import { usePromptsStore } from '../state/prompts.ts'
import { subscribeEntityInvalidation } from '../state/queries.ts'
import { currentSettings, followSettings, loadSettings, subscribeSettings, useSettings } from '../state/settings.ts'
import { requestCloseTab } from '../workspace/close-requests.ts'
import { createSnippetShortcutDispatcher } from '../workspace/snippets/shortcuts.ts'
import { tabs } from '../workspace/tabs.ts'

/** Connects the window to the main process and the keyboard while its root is mounted. */
export function wireWindow(platform: string, client: QueryClient): () => void {
  if (!useSettings.getState().loaded) void loadSettings()
  const isLockKey = (event: KeyboardEvent) => eventToAccelerator(event) === lockKey()
  // Read anew for each key, so a changed shortcut counts from the next press.
  const lockKey = () => normalizeAccelerator(shortcutOf(useSettings.getState().settings, 'lock.now'), platform)
  return stopAll(
    keepHeldKeys(isLockKey),
    followLock(),
    forgetSecretsOnLock(),
    reportActivity(),
    subscribeSettings(),
    onAppUnblocked(() => void loadSettings()),
    followAppLook(),
    followSettings(['language'], ({ language }) => void applyLanguageChoice(language)),
    followUiScale(),
    subscribeEntityInvalidation(client),
    subscribeWindowState(),
    on('prompt.request', usePromptsStore.getState().push),
    on('prompt.withdrawn', ({ promptId }) => {
      // Comes before the drop, so the keyboard layer hears of it before the store's subscribers
      // react to the missing prompt.
      noteQuestionGone(promptId)
      usePromptsStore.getState().drop(promptId)
    }),
    on('auth.unsaved', ({ label: host }) => {
      const title = i18n.t('prompts:auth.unsaved', { host })
      toast({ title, description: i18n.t('prompts:auth.unsavedBody'), variant: 'warning' })
    }),
    on('entities.clashed', ({ name, other, isCopied, isOwn }) => {
      // isOwn is tested first, so isCopied makes no difference when both are set.
      const outcome = isOwn ? 'forms:clash.ownCopied' : isCopied ? 'forms:clash.copied' : 'forms:clash.renamed'
      const description = i18n.t(outcome, { other })
      // Stays until it was read.
      toast({ title: i18n.t('forms:clash.title', { name }), description, variant: 'question', onDismiss: () => {} })
    }),
    on('app.show', ({ target }) => getNav('settings') && openSettingsSection(target)),
    on('app.command', ({ actionId }) => runMenuCommand(actionId)),
    registerAction('sidebar.toggle', toggleSidebar),
    registerAction('help.field', toggleFocusedHelp),
    registerAction('tab.close', () => workspaceVisible() && requestCloseTab(tabs.activeTabId()!)),
    registerAction('tab.next', () => cycleTab(1)),
    registerAction('tab.prev', () => cycleTab(-1)),
    followDestinations(),
    listenToKeys(platform),
    followKeys(),
    keepLostFocus(),
    sayNextFocus(),
    keepTerminalFocus(),
  )
}

/**
 * Does nothing when mayAct refuses. A falsy result from runAction means that the action did not
 * run; for hosts.edit the hosts screen is then shown, and the edit is not repeated.
 */
function runMenuCommand(id: ActionId): void {
  // Only the hosts screen can edit a host, so it is shown first if needed.
  if (mayAct(id) && !runAction(id) && id === 'hosts.edit') runAction('nav.hosts')
}

/**
 * A destination has an action only while it is registered, so that no key, menu or palette leads to a missing screen.
 */
function followDestinations(): () => void {
  // Filtering ACTION_IDS, instead of casting the computed name, keeps the ActionId type and gives
  // no action to an item whose name is not in the list.
  const registerAll = () =>
    stopAll(
      ...getNavItems().flatMap(({ id }) =>
        ACTION_IDS.filter((action) => action === navActionId(id)).map((action) =>
          registerAction(action, () => navigateTo(id)),
        ),
      ),
    )
  let unregister = registerAll()
  const stop = subscribeRegistry(() => {
    // The old set goes first, so an item that stays is not registered twice and one that left
    // loses its action.
    unregister()
    unregister = registerAll()
  })
  // The arrow reads the variable when it is called; passing unregister itself would hand over the
  // first set's stop function, stale after a registry change.
  return stopAll(stop, () => unregister())
}

function listenToKeys(platform: string): () => void {
  const dispatch = createShortcutDispatcher({ platform: toShortcutPlatform(platform), getSettings: currentSettings })
  const dispatchSnippet = createSnippetShortcutDispatcher({
    platform: toShortcutPlatform(platform),
    getShortcuts: () => currentSettings().snippetShortcuts,
  })
  // Lives between events, because repeats belong to the press before them. If Escape closes a
  // layer, this turns true and its repeats are taken too; the next fresh press decides again.
  let isDismissing = false
  const newWindowKey = normalizeAccelerator(NEW_WINDOW_ACCELERATOR, platform)
  function onKeyDown(event: KeyboardEvent): void {
    if (isAnswerKey(event)) {
      // Also taken while nothing waits: a terminal would get an Enter, and run what is typed there.
      takeKey(event)
      // Holding the key answers once: its repeats are taken above but go no further.
      if (!event.repeat && !isAppBlocked()) enterWaiting()
      return
    }
    // What a held key repeats after that would delete in the terminal.
    isDismissing = event.repeat ? isDismissing : !isAppBlocked() && dismissWaiting(event)
    if (isDismissing) return takeKey(event)
    dispatch(event)
    // Snippets and new windows get what is left: not a key already handled, nor one for a blocked
    // app or a target that keeps its keys.
    if (event.defaultPrevented || isAppBlocked() || keepsItsKeys(event.target) || !mayAct()) return
    if (eventToAccelerator(event) !== newWindowKey) return dispatchSnippet(event)
    takeKey(event)
    // Repeats are taken as well, but one long press opens one window.
    if (!event.repeat) openNewWindow()
  }
  // The capture phase lets this run before handlers on the focused element, such as a terminal's.
  // Removal needs the same flag.
  addEventListener('keydown', onKeyDown, true)
  return () => removeEventListener('keydown', onKeyDown, true)
}
