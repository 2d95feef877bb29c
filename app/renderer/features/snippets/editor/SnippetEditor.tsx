/*
 * Creates or edits one snippet, either step by step in a wizard or in one full form. Both views
 * are drawn from the same `useForm` state, so switching between them keeps what was typed. The
 * draft starts from `draftOf`, is changed through `form.change`, is checked by `draftErrors` and
 * ends in `saveDraft`, after which the parent gets the id. The AI request is owned here because
 * the script field, the AI panel and the submit step all depend on whether it is running.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { KeyRecorder } from '../../../commands/KeyRecorder.tsx'
import { Button } from '../../../kit/controls/Button.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useDefaultFormMode } from '../../../kit/forms/form-mode.ts'
import { type FormState, useForm } from '../../../kit/forms/form-state.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { Wizard } from '../../../kit/forms/Wizard.tsx'
import type { RequestClose } from '../../../kit/layers/Dialog.tsx'
import { announceFailure, toast } from '../../../kit/layers/toast.ts'
import { isViewOnly, useVaults } from '../../../state/entities.ts'
import { useAiState } from '../../../workspace/ai/availability.ts'
import { type AiResult, useAiRequest } from '../../../workspace/ai/request.ts'
import type { Snippet } from '../../../workspace/snippets/sending.ts'
import type { SnippetPackage } from '../rows.ts'
import { AiScript } from './AiScript.tsx'
import { type SnippetDraft, draftErrors, draftOf, editedSnippet, saveDraft } from './draft.ts'

interface SnippetEditorProps {
  /** Undefined for a new snippet. */
  snippet: Snippet | undefined
  /** Whether the snippet was deleted. The editor then closes, unless something was typed, which can still be copied. */
  isGone: boolean
  /** The initial package of a new snippet. */
  packageId: string | null
  packages: readonly SnippetPackage[]
  onSaved: (snippetId: string) => void
  onClose: () => void
}

export function SnippetEditor({ snippet, isGone, packageId, packages, onSaved, onClose }: SnippetEditorProps) {
  const { t } = useTranslation(['snippets', 'macro', 'forms', 'forwarding'])
  const { data: vaults } = useVaults()
  /** The version that the form began with. */
  const [opened] = useState(snippet)
  // The default mode is just the starting value; the buttons of the two views switch it
  // afterwards.
  const [mode, setMode] = useState(useDefaultFormMode())
  // The name that AI filled in, kept so that the hint below the name field can be tied to it.
  const [nameFromAi, setNameFromAi] = useState<string>()
  // Held above `AiScript`, which disappears when the kind becomes macro. A running request
  // therefore still locks the script field and blocks saving after such a change.
  const ai = useAiRequest()
  const hasAi = useAiState() === 'ready'
  // A stored snippet stays in its vault; a new one is created in the vault of its package.
  const offered = packages.filter(({ vaultId }) =>
    snippet ? vaultId === snippet.vaultId : !isViewOnly(vaults, vaultId),
  )

  const form = useForm({
    values: draftOf(snippet, packageId),
    // The id tells the shortcut check which snippet is being edited. It is undefined for a new
    // one.
    validate: (draft) => draftErrors(t, draft, snippet?.id),
    async submit(draft, initial) {
      // The result of a running request would replace the script, so saving now would store text
      // that is about to change.
      if (ai.pending) return
      const snippetPackage = offered.find(({ id }) => id === draft.packageId)
      const snippetId = await saveDraft(draft, initial, opened, snippetPackage).catch(
        announceFailure(t('toast.saveFailed')),
      )
      // Just a new snippet gets this toast. An existing one goes straight to `onSaved`.
      if (!snippet) toast({ variant: 'success', title: t('toast.created', { name: draft.name.trim() }) })
      onSaved(snippetId)
    },
    viewOnly: isViewOnly(vaults, snippet?.vaultId),
  })
  // `dirty` says whether the form differs from its start; it decides below whether a deleted
  // snippet's editor may close.
  const { viewOnly, dirty } = form.panel
  // An effect event calls the latest `onClose` without being a dependency, so a new callback from
  // the parent does not run the effect again.
  const close = useEffectEvent(onClose)
  // Also runs when `dirty` changes: if the snippet is gone and the person undoes the last edit,
  // the editor closes at that point.
  useEffect(() => {
    if (isGone && !dirty) close()
  }, [isGone, dirty])
  const draft = form.values

  // Takes over the written script, and the suggested name if the name field is blank. With the
  // name " " and the suggestion "Disk usage" the name becomes "Disk usage"; with "Backup" it stays
  // "Backup" and the remembered AI name is cleared.
  function takeWritten({ text, name }: AiResult): void {
    const isNameless = draft.name.trim() === ''
    form.change({ script: text, ...(name && isNameless && { name }) })
    setNameFromAi(name && isNameless ? name : undefined)
  }

  // The hint shows as long as the name equals the one from AI. Editing a single character removes
  // it, and typing the same name again brings it back.
  const nameFields = () => (
    <NameFields
      form={form}
      packages={offered}
      nameHint={nameFromAi && nameFromAi === draft.name ? t('form.aiNamed', { name: nameFromAi }) : undefined}
    />
  )
  // Shared by both views. `leave` is the panel's own way of closing, which `AiScript` uses before
  // it opens the settings. The shortcut field is not part of this, so it appears in the full form
  // and not in the wizard.
  const scriptFields = (leave: RequestClose) => (
    <>
      <KindField form={form} />
      {!viewOnly && draft.kind !== 'macro' && (
        <AiScript request={ai} hasScript={draft.script.trim() !== ''} onWritten={takeWritten} leave={leave} />
      )}
      <ScriptField form={form} readOnly={ai.pending} />
    </>
  )

  const kindNames = { command: t('form.kindCommand'), note: t('form.kindNote'), macro: t('macro:kind') }
  // The rows of the wizard's last page. They are built on each render from the current draft, with
  // name and kind shown as they will be saved and as the person knows them. A package that is not
  // on offer reads as no package.
  const review = [
    { key: 'name', label: t('form.name'), value: draft.name.trim() },
    { key: 'description', label: t('form.description'), value: draft.description },
    {
      key: 'package',
      label: t('form.package'),
      value: offered.find(({ id }) => id === draft.packageId)?.name ?? t('form.noPackage'),
    },
    { key: 'kind', label: t('form.kind'), value: kindNames[draft.kind] },
    { key: 'script', label: t('form.script'), value: draft.script, stacked: true },
  ]

  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={viewOnly ? t('readOnlyTitle', { name: snippet?.name }) : t(snippet ? 'editTitle' : 'newTitle')}
      edit={opened && { opened, edited: editedSnippet(opened, draft) }}
      {...form.panel}
    >
      {(cancel) => (
        <div data-shortcuts="local" className="flex min-h-0 flex-1 flex-col">
          {mode === 'wizard' && !viewOnly ? (
            <Wizard
              steps={[
                {
                  id: 'name',
                  title: t('wizard.nameTitle'),
                  hint: t('wizard.nameHint'),
                  fields: ['name', 'description'],
                  render: nameFields,
                },
                {
                  id: 'script',
                  title: t('wizard.scriptTitle'),
                  hint: t(hasAi ? 'wizard.scriptHintAi' : 'wizard.scriptHint'),
                  fields: ['script'],
                  // Wrapped in a function because `scriptFields` needs the `cancel` of this panel,
                  // which exists just inside the render callback.
                  render: () => scriptFields(cancel),
                },
              ]}
              review={review}
              finishLabel={t(snippet ? 'form.save' : 'wizard.finish')}
              onSkipToForm={() => setMode('form')}
              onCancel={cancel}
              {...form.wizard}
            />
          ) : (
            <FullForm
              submitLabel={t('form.save')}
              onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
              onCancel={cancel}
              {...form.fullForm}
            >
              <FormSection title={t('sections.snippet')}>{nameFields()}</FormSection>
              <FormSection title={t('sections.script')}>
                {scriptFields(cancel)}
                <ShortcutField form={form} />
              </FormSection>
            </FullForm>
          )}
        </div>
      )}
    </EditorPanel>
  )
}

/**
 * What the field components below share: the whole form state, from which each reads its own
 * values and to which it writes patches.
 */
interface DraftFieldsProps {
  form: FormState<SnippetDraft, ReturnType<typeof draftErrors>>
}

/** The most problems of a script that are listed. */
const PROBLEMS_SHOWN = 5
/**
 * The combobox value for no package. It is turned into null before it reaches the draft.
 */
const NO_PACKAGE = ''
/**
 * Translation keys for the lines of macro help, in the order in which they are listed.
 */
const SYNTAX = ['syntax.send', 'syntax.wait', 'syntax.secret', 'syntax.pause'] as const

/**
 * The combobox shows "no package" if the draft's package is not among those offered. That is
 * display alone: the draft keeps its `packageId` until the person picks an option.
 */
function NameFields(props: DraftFieldsProps & { packages: readonly SnippetPackage[]; nameHint?: string }) {
  const { form, packages, nameHint } = props
  const { packageId } = form.values
  const { t } = useTranslation('snippets')
  return (
    <>
      <TextField
        autoFocus
        required
        label={t('form.name')}
        help="snippet.name"
        hint={nameHint}
        {...form.field('name')}
      />
      <TextField label={t('form.description')} help="snippet.description" {...form.field('description')} />
      <Field label={t('form.package')} htmlFor="snippet-package" help="snippet.package">
        <Combobox
          id="snippet-package"
          value={packages.some(({ id }) => id === packageId) ? packageId! : NO_PACKAGE}
          options={[
            { value: NO_PACKAGE, label: t('form.noPackage') },
            ...packages.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={(id) => form.change({ packageId: id === NO_PACKAGE ? null : id })}
        />
      </Field>
    </>
  )
}

/**
 * Changing the kind leaves the script text untouched. It changes how the script is checked,
 * labelled and explained, so switching to macro can turn a valid script into one with problems.
 */
function KindField({ form }: DraftFieldsProps) {
  const { t } = useTranslation(['snippets', 'macro'])
  return (
    <Field label={t('form.kind')} htmlFor="snippet-kind" help="snippet.kind">
      <SegmentedControl
        aria-label={t('form.kind')}
        value={form.values.kind}
        options={[
          { value: 'command', label: t('form.kindCommand') },
          { value: 'note', label: t('form.kindNote') },
          { value: 'macro', label: t('macro:kind') },
        ]}
        onChange={(kind) => form.change({ kind })}
      />
    </Field>
  )
}

/**
 * One text area serves all three kinds; a macro gets its own label, hint and a list of its syntax.
 * While AI is writing, `readOnly` keeps the person from typing text that the result would
 * overwrite.
 */
function ScriptField({ form, readOnly }: DraftFieldsProps & { readOnly: boolean }) {
  const { t } = useTranslation(['snippets', 'macro'])
  const { kind, script } = form.values
  const isMacro = kind === 'macro'
  // `error` is split off because it decides just whether problems are shown. The texts come from
  // `form.errors.script`, which can hold several. The other props are passed on to the field
  // unchanged.
  const { error, ...tracked } = form.check('script')
  return (
    <>
      <Field
        required
        label={t(isMacro ? 'macro:steps' : 'form.script')}
        htmlFor="snippet-script"
        help={isMacro ? 'snippet.macroSteps' : 'snippet.script'}
        // The text contains literal braces, so it is translated without parameters.
        hint={t(isMacro ? 'macro:hint' : 'form.scriptHint')}
        error={error && <Problems texts={form.errors.script ?? []} />}
        {...tracked}
      >
        <Textarea
          id="snippet-script"
          rows={10}
          readOnly={readOnly}
          className="font-mono text-sm"
          value={script}
          onChange={({ target }) => form.change({ script: target.value })}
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
 * The explicit `error` must come after the spread of `form.check`, since in JSX the later prop
 * wins. Placed before it, the message would follow the timing of the other fields.
 */
function ShortcutField({ form }: DraftFieldsProps) {
  const { t } = useTranslation('snippets')
  const { shortcut } = form.values
  // Backspace or Delete on its own clears the shortcut. The comparison is exact, so any other
  // recorded string is stored as it is.
  const record = (key: string) => form.change({ shortcut: key === 'Backspace' || key === 'Delete' ? '' : key })
  return (
    <Field
      label={t('form.shortcut')}
      htmlFor="snippet-shortcut"
      help="snippet.shortcut"
      hint={t('form.shortcutHint')}
      {...form.check('shortcut')}
      // Shown at once, because a recorded shortcut is never half typed.
      error={form.errors.shortcut}
    >
      <div className="flex items-center gap-2">
        <KeyRecorder
          label={t('form.shortcut')}
          placeholder={t('form.shortcutPlaceholder')}
          accelerator={shortcut}
          onRecord={record}
        />
        {shortcut && (
          <Button variant="text" size="sm" onClick={() => form.change({ shortcut: '' })}>
            {t('form.shortcutClear')}
          </Button>
        )}
      </div>
    </Field>
  )
}

/**
 * A single problem is returned as plain text. Several are stacked, up to the limit: with seven
 * problems, five are listed and an ellipsis follows. The text serves as the React key, so the
 * listed texts should differ from each other.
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
  // Splitting at the backquotes puts the quoted parts at odd positions: "press `Tab` now" gives
  // "press ", "Tab" and " now", and position 1 becomes code. Text that starts with a backquote
  // begins with an empty part, which keeps the count right.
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
