/*
 * Shows a small host form in an editor panel, either as a wizard or as one full form. Both layouts
 * are built from STEPS and draw their fields through `fieldsOf`, and both work on the same form
 * state, so switching between them keeps what was typed. Saving stores nothing: it shows a toast
 * and closes the panel.
 */
import { useState } from 'react'
import { EditorPanel } from '../kit/forms/EditorPanel.tsx'
import { useDefaultFormMode } from '../kit/forms/form-mode.ts'
import { useForm } from '../kit/forms/form-state.ts'
import { FormSection } from '../kit/forms/FormSection.tsx'
import { FullForm } from '../kit/forms/FullForm.tsx'
import { TextField } from '../kit/forms/TextField.tsx'
import { toast } from '../kit/layers/toast.ts'
import { Wizard } from '../kit/forms/Wizard.tsx'
import { errorTexts } from '../validation/error-text.ts'
import { validateHostForm } from '../validation/forms.ts'

const LABELS = { label: 'Label', address: 'Address', port: 'Port' }
/**
 * `as const` keeps the field names literal, so they can index LABELS and the form values with type
 * checking.
 */
const STEPS = [
  { id: 'name', title: 'Name', hint: 'What you will look for it by.', fields: ['label'] },
  { id: 'place', title: 'Where it is', fields: ['address', 'port'] },
] as const

/** Built like every editor. */
export function SampleEditor({ viewOnly: isFixed, onClose }: { viewOnly: boolean; onClose: () => void }) {
  // The hook's result counts only at the first render; after that, `setMode` alone decides.
  const [mode, setMode] = useState(useDefaultFormMode())
  const form = useForm({
    values: { label: '', address: '', port: '' },
    // The validator reads the port as `portText`, and a user name that this form has no field for.
    validate: (values) => errorTexts(validateHostForm({ ...values, portText: values.port, username: '' })),
    submit({ label }) {
      toast({ title: `Saved ${label}`, variant: 'success' })
      onClose()
    },
    viewOnly: isFixed,
  })
  // Read back from the form, so that the layout follows the same flag as the panel.
  const { viewOnly } = form.panel

  // For the second step this gives a required address and an optional port with help. `form.field`
  // is spread last, so its props win over those above it.
  const fieldsOf = ({ fields }: (typeof STEPS)[number]) =>
    fields.map((name) => (
      <TextField
        key={name}
        label={LABELS[name]}
        required={name !== 'port'}
        help={name === 'port' ? 'host.port' : undefined}
        autoFocus={name === 'label'}
        {...form.field(name)}
      />
    ))

  return (
    <EditorPanel open onOpenChange={onClose} title="New host" {...form.panel}>
      {(cancel) =>
        mode === 'wizard' && !viewOnly ? (
          <Wizard
            steps={STEPS.map((step) => ({ ...step, render: () => fieldsOf(step) }))}
            review={STEPS.flatMap(({ fields }) =>
              fields.map((key) => ({ key, label: LABELS[key], value: form.values[key] })),
            )}
            finishLabel="Save"
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
            {...form.wizard}
          />
        ) : (
          <FullForm
            submitLabel="Save"
            onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
            onCancel={cancel}
            {...form.fullForm}
          >
            {STEPS.map((step) => (
              <FormSection key={step.id} title={step.title}>
                {fieldsOf(step)}
              </FormSection>
            ))}
          </FullForm>
        )
      }
    </EditorPanel>
  )
}
