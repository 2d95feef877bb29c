/*
 * Edits one theme draft: its name, its colours by section, a live preview and a colour picker for
 * the selected field. The draft lives here and goes down to the rows and the preview, while their
 * callbacks change the selection, the highlight or the draft. Errors stay hidden until the first
 * attempt to save. The parent receives a theme only when the draft converts to a stored theme and
 * no problem remains.
 */
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CustomTerminalTheme } from '#core-model/settings/settings-records'
import { Button } from '../../../../../kit/controls/Button.tsx'
import { Input } from '../../../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../../../kit/display/ErrorText.tsx'
import { Field } from '../../../../../kit/forms/Field.tsx'
import { Group } from '../../../../../kit/forms/Group.tsx'
import { helpScope } from '../../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../../kit/help/InfoTip.tsx'
import { DiscardDialog } from '../../../../../kit/layers/DiscardDialog.tsx'
import { ScreenHeader } from '../../../../../kit/screens/ScreenHeader.tsx'
import { sectionTitleClass } from '../../../../../kit/styles.ts'
import { useSetting } from '../../../../../state/settings.ts'
import { normalizeHex } from '../../../../../theme/colour.ts'
import {
  COLOR_FIELDS,
  COLOR_SECTIONS,
  type ColorField,
  effectiveColor,
  isSet,
} from '../../../../../theme/theme-colours.ts'
import { isBlank } from '../../../../../validation/fields.ts'
import { ColorPicker } from '../../../colour/ColorPicker.tsx'
import { ColorRow } from './ColorRow.tsx'
import { type Draft, MAX_TEXT_LENGTH, colourProblem, differs, toStored } from './draft.ts'
import { ThemePreview } from './ThemePreview.tsx'

export interface ThemeEditorProps {
  title: string
  /**
   * Serves as the starting draft and as the baseline that Cancel compares against.
   */
  initial: Draft
  onSave: (theme: CustomTerminalTheme) => void
  onCancel: () => void
}

export function ThemeEditor({ title, initial, onSave, onCancel }: ThemeEditorProps) {
  const { t } = useTranslation(['settings', 'common'])
  // `initial` is read on the first render only; a later change of the prop does not reset the
  // draft.
  const [draft, setDraft] = useState(initial)
  const [selected, setSelected] = useState<ColorField>('background')
  // The field under the pointer or focus, which the preview highlights. It is separate from
  // `selected`, so passing over rows does not switch the picker.
  const [pointed, setPointed] = useState<ColorField>()
  // Not set back after a failed save, so from then on the errors follow each edit and disappear
  // once corrected.
  const [wasAttempted, setAttempted] = useState(false)
  const [isDiscarding, setDiscarding] = useState(false)
  const boldIsBright = useSetting('boldIsBright')
  const nameId = useId()
  const nameInput = useRef<HTMLInputElement>(null)
  const picker = useRef<HTMLElement>(null)
  // Merges into the latest draft, so two changes before a render are both kept. A patch such as `{
  // cursor: undefined }` clears that field, which is how a row's reset works.
  const change = (patch: Partial<Draft>) => setDraft((before) => ({ ...before, ...patch }))
  const labelOf = (field: ColorField) => t(`customThemes.colors.${field}`)
  // Gives the picker a colour to start from even when the draft leaves the selected field unset.
  const colour = effectiveColor(selected, draft)
  const problem = findProblem()

  // Returns the first problem in a fixed order: a blank name, then invalid colours, then a draft
  // that cannot be stored. With two invalid colours the message names both, joined by a comma.
  function findProblem(): string | undefined {
    if (isBlank(draft.name)) return t('customThemes.nameRequired')
    // Fields without a value are skipped here, so a missing colour is reported by the last check
    // and not as an invalid one.
    const bad = COLOR_FIELDS.filter((field) => isSet(field, draft) && colourProblem(field, draft))
    if (bad.length > 0) return t('customThemes.badColor', { fields: bad.map(labelOf).join(', ') })
    return toStored(draft) ? undefined : t('customThemes.colorsRequired')
  }

  function save() {
    // Comes first so that a refused save reveals the errors.
    setAttempted(true)
    const theme = toStored(draft)
    // A blank name sends the focus to its input. For colour problems the focus stays put, and the
    // footer and the rows show what is wrong.
    if (theme && !problem) onSave(theme)
    else if (isBlank(draft.name)) nameInput.current?.focus()
  }

  // Shared by the rows and the preview, so picking a colour in either place behaves the same.
  function select(field: ColorField) {
    setSelected(field)
    // In a single column, the picker is below all the rows.
    picker.current?.scrollIntoView({ block: 'nearest' })
  }

  // In a narrow container the right-hand wrapper is `contents`, so its sections join the outer
  // column: the preview moves to the top and sticks there, and the picker follows the rows. The
  // scroll padding keeps a scrolled-to picker clear of that preview. In a wide container the
  // wrapper becomes a sticky side column. The picker is keyed by field, so each selection mounts a
  // new one without state left from the previous field. Cancel asks for confirmation only if the
  // draft differs from `initial`.
  return (
    <div className="flex size-full min-w-0 flex-col">
      <ScreenHeader title={title} subtitle={initial.name} />
      <div className="relative min-h-0 flex-1 scroll-pt-48 scroll-pb-4 overflow-y-auto [container-type:size]">
        <div className="flex max-w-6xl flex-col gap-5 px-4 pb-4 @3xl:flex-row @3xl:items-start">
          <div className="flex min-w-0 flex-1 flex-col gap-5 @3xl:pt-4">
            <Field
              required
              htmlFor={nameId}
              label={t('customThemes.name')}
              help="theme.name"
              error={wasAttempted && isBlank(draft.name) && t('customThemes.nameRequired')}
            >
              <Input
                id={nameId}
                ref={nameInput}
                autoFocus
                autoComplete="off"
                maxLength={MAX_TEXT_LENGTH}
                value={draft.name}
                onChange={({ target }) => change({ name: target.value })}
              />
            </Field>
            {COLOR_SECTIONS.map(({ id, fields }) => (
              <Group
                key={id}
                title={t(`customThemes.sections.${id}`)}
                description={id === 'bright' && boldIsBright && t('customThemes.brightNote')}
              >
                {fields.map((field) => (
                  <ColorRow
                    key={field}
                    field={field}
                    draft={draft}
                    problem={wasAttempted ? colourProblem(field, draft) : undefined}
                    isSelected={field === selected}
                    onSelect={() => select(field)}
                    onPoint={setPointed}
                    onReset={() => change({ [field]: undefined })}
                  />
                ))}
              </Group>
            ))}
          </div>
          <div className="contents @3xl:sticky @3xl:top-0 @3xl:flex @3xl:max-h-[100cqh] @3xl:w-96 @3xl:overflow-y-auto @3xl:px-2 @3xl:pb-2 @3xl:flex-col @3xl:gap-3">
            <section className="sticky top-0 z-1 order-first flex flex-col gap-1.5 bg-background pt-4 pb-2 @3xl:static">
              <h2 className={`${sectionTitleClass} @max-3xl:sr-only`}>{t('customThemes.preview')}</h2>
              <ThemePreview values={draft} highlight={pointed} onPick={select} />
              <p className="text-sm text-muted">{t('customThemes.previewHint')}</p>
            </section>
            <section ref={picker} {...helpScope} className="flex flex-col gap-2">
              <div className="flex items-center gap-1.5">
                <h2 className={sectionTitleClass}>{labelOf(selected)}</h2>
                <InfoTip help="theme.color" />
              </div>
              <ColorPicker
                key={selected}
                label={labelOf(selected)}
                value={normalizeHex(colour) ?? colour}
                onChange={(hex) => change({ [selected]: hex })}
              />
            </section>
          </div>
        </div>
      </div>
      <footer className="flex items-center justify-end gap-2 border-t px-4 py-2.5">
        {wasAttempted && problem && (
          <ErrorText small className="flex-1">
            {problem}
          </ErrorText>
        )}
        <Button onClick={() => (differs(draft, initial) ? setDiscarding(true) : onCancel())}>
          {t('common:actions.cancel')}
        </Button>
        <Button variant="primary" onClick={save}>
          {t('common:actions.save')}
        </Button>
      </footer>
      <DiscardDialog open={isDiscarding} onKeep={() => setDiscarding(false)} onDiscard={onCancel} />
    </div>
  )
}
