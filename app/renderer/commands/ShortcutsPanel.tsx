import { type KeyboardEvent, useState } from 'react'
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
import { Button } from '../kit/controls/Button.tsx'
import { SearchField } from '../kit/controls/SearchField.tsx'
import { Badge } from '../kit/display/Badge.tsx'
import { Notice } from '../kit/display/Notice.tsx'
import { keepsEscape } from '../kit/layers/escape.ts'
import { patchSettings, useSettings } from '../state/settings.ts'
import { notifyError } from '../workspace/notices.ts'
import { eventToAccelerator } from './accelerators.ts'
import { Kbd } from './Kbd.tsx'
import { conflictsFor, isValidAccelerator, rebind, resetBinding } from './rebinding.ts'
import { shortcutPlatform } from './shortcuts.ts'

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
  const [refusedId, setRefusedId] = useState<ActionId>()
  const [conflict, setConflict] = useState<Conflict>()

  const platform = shortcutPlatform()
  const overrides = shortcutOverrides(settings)
  const keys = effectiveShortcuts(settings, platform)
  const nameOf = (id: ActionId) => t(`actions.${id}`)
  const listed = ACTION_IDS.filter((id) => nameOf(id).toLowerCase().includes(filter.trim().toLowerCase()))

  function assign({ id, accelerator, others }: Conflict): void {
    setConflict(undefined)
    save(rebind(overrides, id, accelerator, others, platform))
  }

  function record(id: ActionId, accelerator: string): void {
    const isValid = isValidAccelerator(accelerator, platform)
    setRefusedId(isValid ? undefined : id)
    if (!isValid) return
    const wanted = { id, accelerator, others: conflictsFor(keys, id, accelerator, platform) }
    if (wanted.others.length > 0) setConflict(wanted)
    else assign(wanted)
  }

  return (
    <div className="flex min-h-0 flex-col gap-3">
      <div className="flex flex-col gap-1 text-sm text-muted">
        <p>{t('shortcuts.terminalNote')}</p>
        <p>
          {t('shortcuts.localBadge')}: {t('shortcuts.localHint')}
        </p>
      </div>
      <div className="flex items-center gap-2">
        <SearchField
          aria-label={t('shortcuts.filter')}
          placeholder={t('shortcuts.filter')}
          value={filter}
          onChange={setFilter}
          className="flex-1"
        />
        <Button onClick={() => save({})}>{t('shortcuts.resetAll')}</Button>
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
          <li key={id} className="flex min-h-10 items-center gap-2 pr-1.5 pl-3">
            <span className="min-w-0">{nameOf(id)}</span>
            {LOCAL_SHORTCUT_IDS.includes(id) && <Badge tone="neutral">{t('shortcuts.localBadge')}</Badge>}
            <span className="flex-1" />
            {conflictsFor(keys, id, keys[id] ?? '', platform).length > 0 && (
              <Badge tone="warning">{t('shortcuts.clash')}</Badge>
            )}
            {refusedId === id && (
              <span role="alert" className="shrink-0 text-sm text-danger">
                {t('shortcuts.invalid')}
              </span>
            )}
            <Recorder
              name={nameOf(id)}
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
          </li>
        ))}
      </ul>
    </div>
  )
}

/** Shows a key, and once pressed takes the next combination: no shortcut, menu key or dialog hears that one. */
function Recorder({
  name,
  accelerator,
  onRecord,
}: {
  name: string
  accelerator: string
  onRecord: (accelerator: string) => void
}) {
  const { t } = useTranslation('terminal')
  const [isRecording, setRecording] = useState(false)

  function onKeyDown(event: KeyboardEvent): void {
    event.preventDefault()
    event.stopPropagation()
    const pressed = eventToAccelerator(event.nativeEvent)
    if (!pressed) return
    setRecording(false)
    if (event.key !== 'Escape') onRecord(pressed)
  }

  return (
    <Button
      size="sm"
      variant={isRecording ? 'primary' : 'secondary'}
      {...(isRecording && { ...keepsEscape, 'data-shortcuts': 'local', onKeyDown })}
      onClick={() => setRecording(!isRecording)}
      onBlur={() => setRecording(false)}
      className="relative min-w-32"
    >
      {!isRecording && <span className="sr-only">{t('shortcuts.change', { action: name })}:</span>}
      {isRecording ? (
        t('shortcuts.recording')
      ) : accelerator ? (
        <Kbd accelerator={accelerator} platform={shortcutPlatform()} />
      ) : (
        <span className="text-muted">{t('shortcuts.unbound')}</span>
      )}
    </Button>
  )
}

function save(overrides: ShortcutMap): void {
  patchSettings(splitShortcutOverrides(overrides)).catch(notifyError)
}
