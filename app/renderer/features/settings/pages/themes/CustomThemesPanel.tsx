/*
 * Manages the user's own terminal themes: a list to create, import, edit and delete them, and an
 * editor that takes the place of the list while a theme is open. Every way into the editor goes
 * through `open`, which starts an edit from a draft. The editor reports each change upwards, so
 * the panel owns the draft, and nothing is stored until Save succeeds. Stored themes are changed
 * only in `store` and `remove`, both of which work on the list as it is at the time of saving.
 */
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError, messageOf } from '#core-model/errors'
import type { CustomTerminalTheme } from '#core-model/settings/settings-records'
import { cn } from '../../../../kit/cn.ts'
import { Button, type ButtonProps } from '../../../../kit/controls/Button.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { EmptyState } from '../../../../kit/display/EmptyState.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { PaletteIcon } from '../../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { DiscardDialog } from '../../../../kit/layers/DiscardDialog.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { ScreenHeader } from '../../../../kit/screens/ScreenHeader.tsx'
import { sectionTitleClass } from '../../../../kit/styles.ts'
import { useSetting } from '../../../../state/settings.ts'
import { normalizeHex } from '../../../../theme/colour.ts'
import {
  COLOR_FIELDS,
  COLOR_SECTIONS,
  type ColorField,
  type ThemeDraft,
  effectiveColor,
  hasUseHint,
  isOptionalField,
  isSet,
} from '../../../../theme/theme-colours.ts'
import { errorText } from '../../../../validation/error-text.ts'
import { type FieldError, isBlank } from '../../../../validation/fields.ts'
import { ColorPicker } from '../../colour/ColorPicker.tsx'
import { useTerminalTheme } from '../../colour/terminal-look.ts'
import { useSettingRow } from '../../rows.tsx'
import {
  type Draft,
  MAX_TEXT_LENGTH,
  type ThemeEdit,
  colourProblem,
  differs,
  draftFrom,
  toStored,
  withTheme,
} from './draft.ts'
import { useThemeEdit } from './edit.ts'
import { ThemePreview } from './ThemePreview.tsx'

export function CustomThemesPanel({ onBack }: { onBack: () => void }) {
  const { t } = useTranslation('settings')
  const { value: themes, save } = useSettingRow('customThemes')
  const baseTheme = useTerminalTheme()
  // Decides what is displayed: the editor while there is an edit, the list when it is undefined.
  const [editing, setEditing] = useThemeEdit()
  // The theme whose deletion waits for confirmation. The dialog is open as long as this is set.
  const [deleting, setDeleting] = useState<CustomTerminalTheme>()
  // `initial` and `draft` start out as the same object. Only `draft` is replaced later, so
  // `initial` remains for finding out whether anything has changed.
  const open = (initial: Draft, isNew: boolean) => setEditing({ initial, draft: initial, isNew })
  const create = (initial: Draft) => open(initial, true)

  // Reads a theme file and opens the result as a new theme in the editor. It is not stored yet, so
  // cancelling there leaves no trace of the import.
  async function importFile(file: File) {
    try {
      // The reader is loaded only when a file is imported. This stands inside the `try`, so a
      // failure to load it is reported like an unreadable file.
      const { readThemeFile } = await import('./theme-file.ts')
      create(await readThemeFile(file))
    } catch (error) {
      const title = t('customThemes.importFailed', { name: file.name })
      // A file that is not a theme gets a translated explanation. Any other error shows its own
      // message.
      const description = isVelmarchError(error, 'INVALID_THEME') ? t('customThemes.notATheme') : messageOf(error)
      toast({ title, description, variant: 'error' })
    }
  }

  async function store(edit: ThemeEdit) {
    // The editor closes only after a successful save. Otherwise the draft stays open and the user
    // can try again.
    if (await save((stored) => withTheme(stored, edit))) setEditing(undefined)
  }

  function remove(theme: CustomTerminalTheme) {
    // Closes the dialog at once, without waiting for the save. The theme is then removed by id,
    // because two themes may have the same name.
    setDeleting(undefined)
    void save((stored) => stored.filter(({ id }) => id !== theme.id))
  }

  // This return has to stay below all the hooks, which must run in the same order on each render.
  // The editor is mounted anew for each edit, so its selected field and its error display start
  // afresh.
  if (editing)
    return (
      <ThemeEditor
        edit={editing}
        onChange={(draft) => setEditing({ ...editing, draft })}
        onSave={() => void store(editing)}
        onCancel={() => setEditing(undefined)}
      />
    )
  // Only existing themes pass their id to `draftFrom`; a draft for a new theme is made without
  // one. `[content-visibility:auto]` lets the browser skip the rendering of rows outside the view,
  // and their fixed height keeps the scroll length right while it does. The sample text in front
  // of the name is decoration and hidden from screen readers.
  return (
    <PageFrame
      title={t('customThemes.title')}
      onBack={onBack}
      backLabel={t('customThemes.back')}
      toolbar={
        <>
          <Button autoFocus variant="primary" onClick={() => create(draftFrom(baseTheme, t('customThemes.newName')))}>
            {t('customThemes.new')}
          </Button>
          <FileButton accept=".itermcolors,.json,application/json" onFile={importFile}>
            {t('customThemes.import')}
          </FileButton>
        </>
      }
    >
      {themes.length === 0 ? (
        <EmptyState icon={<PaletteIcon />} title={t('customThemes.title')} description={t('customThemes.empty')} />
      ) : (
        <ul aria-label={t('customThemes.title')} className="divide-y rounded-lg border bg-surface">
          {themes.map((theme) => (
            <li key={theme.id} className="flex h-12 items-center gap-2 px-3 [content-visibility:auto]">
              <span
                aria-hidden
                style={{ color: theme.foreground, backgroundColor: theme.background }}
                className="rounded-md border px-2 py-1 font-mono text-sm"
              >
                $_
              </span>
              <span className="flex-1 truncate pl-1">{theme.name}</span>
              <Button size="sm" onClick={() => open(draftFrom(theme, theme.name, theme.id), false)}>
                {t('customThemes.edit')}
              </Button>
              <Button size="sm" variant="caution" onClick={() => setDeleting(theme)}>
                {t('customThemes.delete')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      {deleting && (
        <ConfirmDialog
          open
          destructive
          title={t('customThemes.deleteTitle', { name: deleting.name })}
          description={t('customThemes.deleteMessage')}
          confirmLabel={t('customThemes.delete')}
          onConfirm={() => remove(deleting)}
          onCancel={() => setDeleting(undefined)}
        />
      )}
    </PageFrame>
  )
}

/**
 * The editor holds no draft of its own. `onChange` receives the complete new draft, and `onCancel`
 * drops it without a question, so the editor has to ask first.
 */
interface ThemeEditorProps {
  edit: ThemeEdit
  onChange: (draft: Draft) => void
  onSave: () => void
  onCancel: () => void
}

function ThemeEditor({ edit: { initial, draft, isNew }, onChange, onSave, onCancel }: ThemeEditorProps) {
  const { t } = useTranslation(['settings', 'common'])
  // The field that the colour picker edits. A row or a click in the preview can change it.
  const [selected, setSelected] = useState<ColorField>('background')
  // The field whose row is under the pointer or has the focus. It is only highlighted in the
  // preview and doesn't affect the picker.
  const [pointed, setPointed] = useState<ColorField>()
  // Keeps the form free of errors until the first attempt to save. It is never reset, so from then
  // on the messages follow each edit.
  const [wasAttempted, setAttempted] = useState(false)
  const [isDiscarding, setDiscarding] = useState(false)
  // With this setting on, the section of bright colours shows an additional note.
  const boldIsBright = useSetting('boldIsBright')
  const nameId = useId()
  const nameInput = useRef<HTMLInputElement>(null)
  const picker = useRef<HTMLElement>(null)
  // Merges the patch into the draft of this render. A patch with an undefined value is how a
  // colour is reset.
  const change = (patch: Partial<Draft>) => onChange({ ...draft, ...patch })
  const labelOf = (field: ColorField) => t(`customThemes.colors.${field}`)
  const colour = effectiveColor(selected, draft)
  // Worked out on each render, so it always fits the current draft. The call has to stay below
  // `labelOf`, which `findProblem` uses and which can't be read before its declaration.
  const problem = findProblem()
  // Decides whether Cancel asks before discarding or closes the editor directly.
  const isChanged = differs(draft, initial)

  // Returns only the first problem, in the order name, badly written colours, missing colours. It
  // is what blocks saving and what the footer shows.
  function findProblem(): string | undefined {
    if (isBlank(draft.name)) return t('customThemes.nameRequired')
    // Fields without a value are left out here, so that a missing colour is not reported as a
    // wrong one.
    const bad = COLOR_FIELDS.filter((field) => isSet(field, draft) && colourProblem(field, draft))
    if (bad.length > 0) return t('customThemes.badColor', { fields: bad.map(labelOf).join(', ') })
    // At this point the name and all the colours that are set have passed, so a draft that still
    // can't be converted is reported as lacking required colours.
    return toStored(draft) ? undefined : t('customThemes.colorsRequired')
  }

  // A blank name moves the focus to its field, which may be scrolled out of view. Other problems
  // show up in the footer and in the rows concerned.
  function save() {
    setAttempted(true)
    if (!problem) onSave()
    else if (isBlank(draft.name)) nameInput.current?.focus()
  }

  function select(field: ColorField) {
    setSelected(field)
    // In a single column, the picker is below all the rows.
    picker.current?.scrollIntoView({ block: 'nearest' })
  }

  // In a narrow window the column on the right is `contents`, so its two sections become items of
  // the outer column: `order-first` puts the preview above the rows, where it sticks, and the
  // picker ends up below them. The scroll padding at the top keeps focused fields from ending up
  // behind the preview. The picker is keyed by the selected field, so no state carries over from
  // one colour to the next. It gets the normalized hex value, or the text as it is if that can't
  // be normalized.
  return (
    <div className="flex size-full min-w-0 flex-col">
      <ScreenHeader
        title={t(isNew ? 'customThemes.createTitle' : 'customThemes.editorTitle')}
        subtitle={initial.name}
      />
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
            <section className="sticky top-0 z-1 order-first flex flex-col gap-1.5 bg-background pt-4 pb-2 low:static @3xl:static">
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
        <Button onClick={() => (isChanged ? setDiscarding(true) : onCancel())}>{t('common:actions.cancel')}</Button>
        <Button variant="primary" onClick={save}>
          {t('common:actions.save')}
        </Button>
      </footer>
      <DiscardDialog open={isDiscarding} onKeep={() => setDiscarding(false)} onDiscard={onCancel} />
    </div>
  )
}

/**
 * `problem` stays undefined until the first attempt to save, even if the colour is wrong.
 * `onPoint` gets undefined when the pointer or the focus leaves the row.
 */
interface ColorRowProps {
  field: ColorField
  draft: ThemeDraft
  problem: FieldError
  isSelected: boolean
  onSelect: () => void
  onPoint: (field: ColorField | undefined) => void
  onReset: () => void
}

/**
 * One line of the editor: a button that selects the colour for the picker, and another that resets
 * it. Focus events bubble in React, so the handlers on the wrapper cover both buttons and keyboard
 * users get the same highlight in the preview. The reset button is made invisible instead of being
 * removed, which keeps the row's layout steady and takes the button out of the tab order. It shows
 * only for an optional field that has a value.
 */
function ColorRow({ field, draft, problem, isSelected, onSelect, onPoint, onReset }: ColorRowProps) {
  const { t } = useTranslation('settings')
  const color = t(`customThemes.colors.${field}`)
  // The draft's own value, without a fallback. If there is none, the swatch shows the effective
  // colour with a dashed border and the text says that it is the default.
  const own = draft[field]
  const value = own ?? t('customThemes.default')
  return (
    <div
      onPointerEnter={() => onPoint(field)}
      onPointerLeave={() => onPoint(undefined)}
      onFocus={() => onPoint(field)}
      onBlur={() => onPoint(undefined)}
      className={cn(
        'flex flex-wrap items-center first:rounded-t-lg last:rounded-b-lg',
        isSelected ? 'bg-primary-surface' : 'hover:bg-surface-hover',
      )}
    >
      <button
        type="button"
        aria-label={t('customThemes.colorRowLabel', { color, value })}
        aria-pressed={isSelected}
        onClick={onSelect}
        className="flex min-w-0 flex-1 items-center gap-3 rounded-lg px-3 py-2 text-left -outline-offset-2"
      >
        <span
          style={{ backgroundColor: effectiveColor(field, draft) }}
          className={cn('size-6 shrink-0 rounded-md border', own ? 'border-control' : 'border-dashed border-text')}
        />
        <span className="flex min-w-0 flex-1 flex-col">
          <span className={cn(isSelected && 'font-semibold')}>{color}</span>
          {hasUseHint(field) && <span className="text-xs text-muted">{t(`customThemes.uses.${field}`)}</span>}
        </span>
        <span className={cn('max-w-1/3 truncate font-mono text-sm', problem ? 'text-danger' : 'text-muted')}>
          {value}
        </span>
      </button>
      <Button
        size="sm"
        variant="text"
        aria-label={t('customThemes.resetLabel', { color })}
        onClick={onReset}
        className={cn('mr-1.5', !(own && isOptionalField(field)) && 'invisible')}
      >
        {t('customThemes.reset')}
      </Button>
      {problem && (
        <ErrorText small className="w-full px-3 pb-2">
          {errorText(problem)}
        </ErrorText>
      )}
    </div>
  )
}

/**
 * A button that opens the browser's file dialog through a hidden input. `onClick` comes after the
 * spread props, so a handler passed in by the caller would be replaced.
 */
function FileButton({ accept, onFile, ...button }: ButtonProps & { accept?: string; onFile: (file: File) => unknown }) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button {...button} onClick={() => input.current?.click()} />
      <input
        ref={input}
        type="file"
        hidden
        accept={accept}
        onChange={({ target }) => {
          // Has to be read before the input is cleared, because clearing it empties the file list
          // as well. The `File` itself stays usable.
          const file = target.files?.[0]
          // Cleared, so that choosing the same file again triggers a change event, too.
          target.value = ''
          // The result of `onFile` is not awaited, so the callback has to handle its own errors,
          // as `importFile` does.
          if (file) onFile(file)
        }}
      />
    </>
  )
}
