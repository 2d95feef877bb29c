import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { useDefaultFormMode } from '../../../kit/forms/form-mode.ts'
import { type FormValidation, useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { Wizard } from '../../../kit/forms/Wizard.tsx'
import type { RequestClose } from '../../../kit/layers/Dialog.tsx'
import { announceFailure, toast } from '../../../kit/layers/toast.ts'
import { isViewOnly, useVaults } from '../../../state/entities.ts'
import { useAiState } from '../../../workspace/ai/availability.ts'
import { type AiResult, useAiRequest } from '../../../workspace/ai/request.ts'
import type { Snippet } from '../../../workspace/snippets/sending.ts'
import type { SnippetPackage } from '../rows.ts'
import { AiScript } from './AiScript.tsx'
import { type SnippetDraft, draftErrors, draftOf, saveDraft } from './draft.ts'
import { KindField, NameFields, ScriptField, ShortcutField } from './fields.tsx'

interface SnippetEditorProps {
  /** Undefined for a new snippet. */
  snippet: Snippet | undefined
  /** The initial package of a new snippet. */
  packageId: string | null
  packages: readonly SnippetPackage[]
  onSaved: (snippetId: string) => void
  onClose: () => void
}

/** In the order of the form, so that the first invalid field gets the focus. */
const ORDER = ['name', 'script', 'shortcut']

export function SnippetEditor({ snippet, packageId, packages, onSaved, onClose }: SnippetEditorProps) {
  const { t } = useTranslation(['snippets', 'macro', 'forms', 'forwarding'])
  const { data: vaults } = useVaults()
  const viewOnly = isViewOnly(vaults, snippet?.vaultId)
  const [mode, setMode] = useState(useDefaultFormMode())
  const [initial] = useState(() => draftOf(snippet, packageId))
  const [draft, setDraft] = useState(initial)
  const [nameFromAi, setNameFromAi] = useState<string>()
  const fullForm = useFormValidation()
  const ai = useAiRequest()
  const hasAi = useAiState() === 'ready'
  const errors = draftErrors(t, draft, snippet?.id)
  const change = (patch: Partial<SnippetDraft>) => setDraft((old) => ({ ...old, ...patch }))
  // A stored snippet stays in its vault; a new one is created in the vault of its package.
  const offered = packages.filter(({ vaultId }) =>
    snippet ? vaultId === snippet.vaultId : !isViewOnly(vaults, vaultId),
  )

  const { submit, isBusy, error } = useSubmit(!viewOnly && !ai.pending, async () => {
    const snippetPackage = offered.find(({ id }) => id === draft.packageId)
    const snippetId = await saveDraft(draft, initial, snippet, snippetPackage).catch(
      announceFailure(t('toast.saveFailed')),
    )
    if (!snippet) toast({ variant: 'success', title: t('toast.created', { name: draft.name.trim() }) })
    onSaved(snippetId)
  })

  function takeWritten({ text, name }: AiResult): void {
    const isNameless = draft.name.trim() === ''
    change({ script: text, ...(name && isNameless && { name }) })
    setNameFromAi(name && isNameless ? name : undefined)
  }

  const fields = (form: FormValidation) => ({ draft, errors, form, change })
  const nameFields = (form: FormValidation) => (
    <NameFields
      {...fields(form)}
      packages={offered}
      nameHint={nameFromAi && nameFromAi === draft.name ? t('form.aiNamed', { name: nameFromAi }) : undefined}
    />
  )
  const scriptFields = (form: FormValidation, leave: RequestClose) => (
    <>
      <KindField {...fields(form)} />
      {!viewOnly && draft.kind !== 'macro' && (
        <AiScript request={ai} hasScript={draft.script.trim() !== ''} onWritten={takeWritten} leave={leave} />
      )}
      <ScriptField {...fields(form)} readOnly={ai.pending} />
    </>
  )

  const kindNames = { command: t('form.kindCommand'), note: t('form.kindNote'), macro: t('macro:kind') }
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
      title={viewOnly ? t('readOnlyTitle', { name: initial.name }) : t(snippet ? 'editTitle' : 'newTitle')}
      dirty={!viewOnly && JSON.stringify(draft) !== JSON.stringify(initial)}
      viewOnly={viewOnly}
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
                  fields: ['name'],
                  render: nameFields,
                },
                {
                  id: 'script',
                  title: t('wizard.scriptTitle'),
                  hint: t(hasAi ? 'wizard.scriptHintAi' : 'wizard.scriptHint'),
                  fields: ['script'],
                  render: (form) => scriptFields(form, cancel),
                },
              ]}
              errors={errors}
              review={review}
              finishLabel={t(snippet ? 'form.save' : 'wizard.finish')}
              onFinish={submit}
              onSkipToForm={() => setMode('form')}
              onCancel={cancel}
              error={error}
              busy={isBusy}
            />
          ) : (
            <FullForm
              submitLabel={t('form.save')}
              readOnly={viewOnly}
              onSubmit={() => fullForm.submit(errors, ORDER) && submit()}
              onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
              onCancel={cancel}
              error={error}
              busy={isBusy}
            >
              <FormSection title={t('sections.snippet')}>{nameFields(fullForm)}</FormSection>
              <FormSection title={t('sections.script')}>
                {scriptFields(fullForm, cancel)}
                <ShortcutField {...fields(fullForm)} />
              </FormSection>
            </FullForm>
          )}
        </div>
      )}
    </EditorPanel>
  )
}
