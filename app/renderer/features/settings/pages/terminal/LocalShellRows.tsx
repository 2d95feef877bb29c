/*
 * Lets the user pick the program for local terminals from the shells found on this computer, or
 * enter one by hand. One setting, `localShellPath`, serves both ways: null stands for the default,
 * and other values are matched against the known shells by `shellOf`. The picker appears only when
 * there are shells to offer, and the text field appears for a custom program or when there is no
 * picker.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { pickPath } from '../../../../kit/file-dialogs.ts'
import { RowError } from '../../../../kit/forms/RowError.tsx'
import { isBlank } from '../../../../validation/fields.ts'
import { shellOf, shellValue, useLocalShells } from '../../../../workspace/local-shells.ts'
import { ChoiceRow } from '../../rows/ChoiceRow.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'
import { TextFieldRow } from '../../rows/TextFieldRow.tsx'

/** Only used in the picker, never stored. */
const DEFAULT_SHELL = 'default'
/**
 * Like the default entry, this is only a picker value: `choose` catches it before anything is
 * saved.
 */
const CUSTOM_SHELL = 'custom'

export function LocalShellRows() {
  const { t } = useTranslation('settings')
  // `settingKey` is taken out of `row`, so the rows inside don't receive it. The wrapper's id and
  // the `RowError` below use it instead.
  const {
    row: { settingKey, ...row },
    value: stored,
    save,
  } = useSettingRow('localShellPath')
  const shells = useLocalShells()
  // Remembers that "Custom…" was picked, which the stored value can't show because that pick saves
  // nothing.
  const [isCustomPicked, setCustomPicked] = useState(false)
  const storedShell = shellOf(stored ?? undefined, shells)
  // There are two ways to be custom. With "wsl:Ubuntu" stored and known, only the flag makes it
  // true. A stored path that matches no known shell makes it true without the flag, for example
  // after the page is opened again.
  const isCustom = isCustomPicked || (Boolean(stored) && !storedShell)
  const defaultName = shells.find((shell) => shell.isDefault)?.name
  const hasChoice = shells.length > 0

  // Picking a listed shell or the default also resets the flag, or the picker would stay on
  // "Custom…". The default is saved as null.
  function choose(value: string) {
    setCustomPicked(value === CUSTOM_SHELL)
    if (value !== CUSTOM_SHELL) void save(value === DEFAULT_SHELL ? null : value)
  }

  async function browse() {
    const path = await pickPath({ title: row.label })
    // Without a path nothing is saved, so the stored shell stays.
    if (path) await save(path)
  }

  return (
    // The id is on a wrapper, so that the search finds the setting whichever row is inside, and before the shells are
    // loaded.
    <div id={`setting-${settingKey}`}>
      {hasChoice && (
        <ChoiceRow
          {...row}
          value={isCustom ? CUSTOM_SHELL : storedShell ? shellValue(storedShell, shells) : DEFAULT_SHELL}
          options={[
            {
              value: DEFAULT_SHELL,
              label: defaultName
                ? t('terminal.localShellDefaultNamed', { name: defaultName })
                : t('terminal.localShellPathDefault'),
            },
            ...shells.map((shell) => ({ value: shellValue(shell, shells), label: shell.name })),
            { value: CUSTOM_SHELL, label: t('terminal.localShellCustom') },
          ]}
          onChange={choose}
        />
      )}
      {(isCustom || !hasChoice) && (
        <TextFieldRow
          {...(hasChoice ? { label: t('terminal.localShellCustomPath'), help: 'settings.localShellCustom' } : row)}
          value={stored ?? ''}
          placeholder={t('terminal.localShellPathDefault')}
          onSubmit={(text) => save(isBlank(text) ? null : text)}
          action={<Button onClick={() => void browse()}>{t('terminal.browse')}</Button>}
        />
      )}
      <div className="flex flex-col gap-1 px-3 pb-2 empty:hidden">
        <RowError settingKey={settingKey} />
      </div>
    </div>
  )
}
