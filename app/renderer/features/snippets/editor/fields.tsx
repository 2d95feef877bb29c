/*
 * Renders the snippet form's inputs from props. The draft comes in whole, and each edit goes out
 * through `change` as a patch holding the changed field, so no component here keeps a copy of its
 * own. `form.field` receives a field's error and returns the props that track the field and show
 * the error. The script and shortcut fields handle that error themselves, one to list several
 * problems and one to show it without delay.
 */
import { useTranslation } from 'react-i18next'
import { KeyRecorder } from '../../../commands/KeyRecorder.tsx'
import { Button } from '../../../kit/controls/Button.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import type { FormValidation } from '../../../kit/forms/form-validation.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import type { SnippetPackage } from '../rows.ts'
import type { SnippetDraft, draftErrors } from './draft.ts'

/**
 * `errors` holds the messages for the current draft, whether or not they are on display yet;
 * `form` supplies the props that go with each field. `change` takes a partial draft, so the caller
 * has to merge it into the rest.
 */
export interface DraftFieldsProps {
  draft: SnippetDraft
  errors: ReturnType<typeof draftErrors>
  form: FormValidation
  change: (patch: Partial<SnippetDraft>) => void
}

/** The most problems of a script that are listed. */
const PROBLEMS_SHOWN = 5
/**
 * Stands for null inside the combobox, in both directions: null is shown as this value, and
 * picking it puts null into the draft.
 */
const NO_PACKAGE = ''
/**
 * `as const` keeps the literal keys, so that the template `macro:${key}` below can be checked as a
 * translation key.
 */
const SYNTAX = ['syntax.send', 'syntax.wait', 'syntax.secret', 'syntax.pause'] as const

/**
 * Name, description and package. The description is passed no error and is not tracked through
 * `form.field`. A package that is missing from `packages` is shown as none, but the draft's id
 * changes just when the person picks an option.
 */
export function NameFields(props: DraftFieldsProps & { packages: readonly SnippetPackage[]; nameHint?: string }) {
  const { draft, errors, form, change, packages, nameHint } = props
  const { t } = useTranslation('snippets')
  return (
    <>
      <TextField
        autoFocus
        required
        label={t('form.name')}
        help="snippet.name"
        hint={nameHint}
        value={draft.name}
        onValueChange={(name) => change({ name })}
        {...form.field('name', errors.name)}
      />
      <TextField
        label={t('form.description')}
        help="snippet.description"
        value={draft.description}
        onValueChange={(description) => change({ description })}
      />
      <Field label={t('form.package')} htmlFor="snippet-package" help="snippet.package">
        <Combobox
          id="snippet-package"
          value={packages.some(({ id }) => id === draft.packageId) ? draft.packageId! : NO_PACKAGE}
          options={[
            { value: NO_PACKAGE, label: t('form.noPackage') },
            ...packages.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={(id) => change({ packageId: id === NO_PACKAGE ? null : id })}
        />
      </Field>
    </>
  )
}

/**
 * Sends a patch with the kind alone, so the script survives a switch from command to note or macro
 * and back.
 */
export function KindField({ draft, change }: DraftFieldsProps) {
  const { t } = useTranslation(['snippets', 'macro'])
  return (
    <Field label={t('form.kind')} htmlFor="snippet-kind" help="snippet.kind">
      <SegmentedControl
        aria-label={t('form.kind')}
        value={draft.kind}
        options={[
          { value: 'command', label: t('form.kindCommand') },
          { value: 'note', label: t('form.kindNote') },
          { value: 'macro', label: t('macro:kind') },
        ]}
        onChange={(kind) => change({ kind })}
      />
    </Field>
  )
}

/**
 * The label, help and hint follow the kind, while the text area and its value stay the same
 * element, so the text and the cursor are not lost on a switch. `readOnly` still lets the text be
 * selected and copied.
 */
export function ScriptField({ draft, errors, form, change, readOnly }: DraftFieldsProps & { readOnly: boolean }) {
  const { t } = useTranslation(['snippets', 'macro'])
  const isMacro = draft.kind === 'macro'
  // `form.field` passes the list of problems through as `error`. It is taken out of the rest, so
  // that it can be rendered by `Problems` and the remaining props can be spread on the field.
  const { error: problems, ...tracked } = form.field('script', errors.script)
  return (
    <>
      <Field
        required
        label={t(isMacro ? 'macro:steps' : 'form.script')}
        htmlFor="snippet-script"
        help={isMacro ? 'snippet.macroSteps' : 'snippet.script'}
        // The text contains literal braces, so it is translated without parameters.
        hint={t(isMacro ? 'macro:hint' : 'form.scriptHint')}
        error={problems && <Problems texts={problems} />}
        {...tracked}
      >
        <Textarea
          id="snippet-script"
          rows={10}
          readOnly={readOnly}
          className="font-mono text-sm"
          value={draft.script}
          onChange={({ target }) => change({ script: target.value })}
        />
      </Field>
      {isMacro && (
        <div className="flex flex-col gap-1">
          <HelpText>{t('macro:syntax.title')}</HelpText>
          <ul className="flex list-disc flex-col gap-1 pl-5 text-sm text-muted">
            {SYNTAX.map((key) => (
              <li key={key}>
                <Marked text={t(`macro:${key}`)} />
              </li>
            ))}
          </ul>
        </div>
      )}
    </>
  )
}

/**
 * `form.field` gets undefined for the error and is used for its tracking props. The real message
 * is set after the spread, which makes it win. The clear button appears just when a shortcut is
 * set.
 */
export function ShortcutField({ draft, errors, form, change }: DraftFieldsProps) {
  const { t } = useTranslation('snippets')
  // The recorder reports the key as a string. Exactly "Backspace" or "Delete" empties the
  // shortcut, and anything else becomes the new one, to be judged by the draft's checks.
  const record = (key: string) => change({ shortcut: key === 'Backspace' || key === 'Delete' ? '' : key })
  return (
    <Field
      label={t('form.shortcut')}
      htmlFor="snippet-shortcut"
      help="snippet.shortcut"
      hint={t('form.shortcutHint')}
      {...form.field('shortcut', undefined)}
      // Shown at once, because a recorded shortcut is never half typed.
      error={errors.shortcut}
    >
      <div className="flex items-center gap-2">
        <KeyRecorder
          label={t('form.shortcut')}
          placeholder={t('form.shortcutPlaceholder')}
          accelerator={draft.shortcut}
          onRecord={record}
        />
        {draft.shortcut && (
          <Button variant="text" size="sm" onClick={() => change({ shortcut: '' })}>
            {t('form.shortcutClear')}
          </Button>
        )}
      </div>
    </Field>
  )
}

/**
 * Limits a long list: six texts show the first five and an ellipsis, while exactly five show no
 * ellipsis. A lone text needs no wrapper and is returned directly.
 */
function Problems({ texts }: { texts: readonly string[] }) {
  if (texts.length === 1) return texts[0]
  return (
    <span className="flex flex-col gap-0.5">
      {texts.slice(0, PROBLEMS_SHOWN).map((text) => (
        <span key={text}>{text}</span>
      ))}
      {texts.length > PROBLEMS_SHOWN && <span>…</span>}
    </span>
  )
}

/** Renders text between backquotes as code. */
function Marked({ text }: { text: string }) {
  // Parts at even positions lie outside backquotes and those at odd positions inside: "`a` or `b`"
  // splits into "", "a", " or ", "b" and "", so positions 1 and 3 become code. The position can be
  // the key because the parts are not reordered. The backquotes have to come in pairs, or the text
  // after the last one is shown as code.
  return text.split('`').map((part, at) =>
    at % 2 === 0 ? (
      part
    ) : (
      <code key={at} className="font-mono text-text">
        {part}
      </code>
    ),
  )
}
