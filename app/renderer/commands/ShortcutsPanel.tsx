/*
 * Lists the actions with their current keys and turns a recorded key into a new set of saved
 * overrides. Each key from a recorder goes through `record`, which refuses it, holds it as a
 * conflict or passes it to `assign`. Assigning and resetting both compute a whole new override map
 * and store it through `patchSettings`. The rows are derived from the settings on each render, so
 * local state holds just the filter, the last refusal and the pending conflict.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  ACTION_IDS,
  type ActionId,
  LOCAL_SHORTCUT_IDS,
  type ShortcutMap,
  effectiveShortcuts,
  shortcutOverrides,
  splitShortcutOverrides,
} from '#core-model/settings/shortcuts'
import { matcherOf } from '#core-model/text/search'
import { labelled } from '../format/labelled.ts'
import { Button } from '../kit/controls/Button.tsx'
import { SearchField } from '../kit/controls/SearchField.tsx'
import { Badge } from '../kit/display/Badge.tsx'
import { Notice } from '../kit/display/Notice.tsx'
import { attempt, toast } from '../kit/layers/toast.ts'
import { patchSettings, useSettings } from '../state/settings.ts'
import { undoAction } from '../workspace/deletion.ts'
import { notifyError } from '../workspace/notices.ts'
import { KeyRecorder } from './KeyRecorder.tsx'
import { conflictsFor, isFixedKey, isValidAccelerator, rebind, resetBinding } from './rebinding.ts'
import { isLeftToTerminal, shortcutPlatform } from './shortcuts.ts'

/**
 * A recorded key with the actions that already have it. While `others` is not empty it waits for
 * confirmation, because confirming takes the key away from them. `record` builds the same shape
 * with an empty list for a free key.
 */
interface Conflict {
  id: ActionId
  accelerator: string
  others: ActionId[]
}

/** Every action with its key. A change is saved at once. */
export function ShortcutsPanel() {
  const { t } = useTranslation('terminal')
  const { settings } = useSettings()
  const [filter, setFilter] = useState('')
  // One slot for the whole list: the next key recorded for any action replaces the message or
  // clears it.
  const [refused, setRefused] = useState<{ id: ActionId; reason: 'invalid' | 'fixed' }>()
  const [conflict, setConflict] = useState<Conflict>()

  const platform = shortcutPlatform()
  // An action that lost its key in `rebind` has an empty string here, so the row's reset button
  // has to test `id in overrides` and not the value.
  const overrides = shortcutOverrides(settings)
  const keys = effectiveShortcuts(settings, platform)
  const nameOf = (id: ActionId) => t(`actions.${id}`)
  const matches = matcherOf(filter)
  const listed = ACTION_IDS.filter((id) => matches(nameOf(id)))

  // With `others` set to `['tab.rename']`, the new map gets the accelerator under `id` and an
  // empty string under `tab.rename`. The notice closes before the save has finished.
  function assign({ id, accelerator, others }: Conflict): void {
    setConflict(undefined)
    save(rebind(overrides, id, accelerator, others, platform))
  }

  async function resetAll(): Promise<void> {
    // Holds the overrides from the render in which the button was clicked, so undoing brings back
    // the state before the reset, even after the panel has rendered again without them.
    const undo = () => patchSettings(splitShortcutOverrides(overrides))
    if (await attempt(() => patchSettings(splitShortcutOverrides({}))))
      toast({ title: t('shortcuts.resetDone'), variant: 'success', action: undoAction([undo]) })
  }

  function record(id: ActionId, accelerator: string): void {
    // Fixed keys need a test of their own: Ctrl+C and F1 would both pass `isValidAccelerator`.
    // Shift+A fails there, since Shift alone still types text.
    const isFixed = isFixedKey(accelerator, platform)
    const isRefused = isFixed || !isValidAccelerator(accelerator, platform)
    setRefused(isRefused ? { id, reason: isFixed ? 'fixed' : 'invalid' } : undefined)
    if (isRefused) return
    // Compared with the effective keys, not just the overrides, so another action's default key
    // counts too. The action itself is left out: recording its present key again is no conflict.
    const wanted = { id, accelerator, others: conflictsFor(keys, id, accelerator, platform) }
    if (wanted.others.length > 0) setConflict(wanted)
    else assign(wanted)
  }

  // For an action without a key, `conflictsFor` gets an empty string and returns nothing, so two
  // unbound actions don't show the clash badge.
  return (
    <div className="flex min-h-0 flex-col gap-3">
      <div className="flex flex-col gap-1 text-sm text-muted">
        <p>{t('shortcuts.terminalNote', { mark: t('shortcuts.terminalMark') })}</p>
        <p>{labelled(t('shortcuts.localBadge'), t('shortcuts.localHint'))}</p>
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          aria-label={t('shortcuts.filter')}
          placeholder={t('shortcuts.filter')}
          value={filter}
          onChange={setFilter}
          className="min-w-40 flex-1"
        />
        <Button disabled={Object.keys(overrides).length === 0} onClick={resetAll}>
          {t('shortcuts.resetAll')}
        </Button>
      </div>
      {conflict && (
        <Notice
          tone="warning"
          action={
            <>
              <Button size="sm" variant="primary" onClick={() => assign(conflict)}>
                {t('shortcuts.reassign')}
              </Button>
              <Button size="sm" onClick={() => setConflict(undefined)}>
                {t('dialog.cancel')}
              </Button>
            </>
          }
        >
          {t('shortcuts.conflict', { accel: conflict.accelerator, actions: conflict.others.map(nameOf).join(', ') })}
        </Notice>
      )}
      <ul aria-label={t('shortcuts.title')} className="min-h-20 divide-y overflow-y-auto rounded-lg border">
        {listed.length === 0 && <li className="p-3 text-muted">{t('shortcuts.none')}</li>}
        {listed.map((id) => (
          <li key={id} className="flex min-h-10 flex-wrap items-center gap-x-2 py-1 pr-1.5 pl-3">
            <span className="min-w-0">{nameOf(id)}</span>
            {LOCAL_SHORTCUT_IDS.includes(id) && <Badge tone="neutral">{t('shortcuts.localBadge')}</Badge>}
            {isLeftToTerminal(id, keys[id] ?? '', overrides) && (
              <Badge tone="neutral">{t('shortcuts.terminalMark')}</Badge>
            )}
            {conflictsFor(keys, id, keys[id] ?? '', platform).length > 0 && (
              <Badge tone="warning">{t('shortcuts.clash')}</Badge>
            )}
            {refused?.id === id && (
              <span role="alert" className="text-sm text-danger">
                {t(`shortcuts.${refused.reason}`)}
              </span>
            )}
            <span className="ml-auto flex items-center gap-x-2">
              <KeyRecorder
                label={t('shortcuts.change', { action: nameOf(id) })}
                placeholder={t('shortcuts.unbound')}
                accelerator={keys[id] ?? ''}
                onRecord={(accelerator) => record(id, accelerator)}
              />
              <Button
                variant="text"
                size="sm"
                disabled={!(id in overrides)}
                onClick={() => save(resetBinding(overrides, id))}
              >
                {t('shortcuts.reset')}
              </Button>
            </span>
          </li>
        ))}
      </ul>
    </div>
  )
}

/**
 * Nobody awaits this, so a failed save is reported here instead of becoming an unhandled
 * rejection.
 */
function save(overrides: ShortcutMap): void {
  patchSettings(splitShortcutOverrides(overrides)).catch(notifyError)
}
