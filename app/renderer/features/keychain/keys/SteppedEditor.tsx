/*
 * Shows one set of steps either as a wizard or as sections of a full form, and lets the person
 * switch between the two. The form state and the steps come from the caller, so switching replaces
 * the view but not the state behind it.
 */
import { useState } from 'react'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { useDefaultFormMode } from '../../../kit/forms/form-mode.ts'
import type { FormState } from '../../../kit/forms/form-state.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { type WizardProps, type WizardStep, Wizard } from '../../../kit/forms/Wizard.tsx'

/** A step of the wizard, which is also a section of the full form. */
export type EditorStep = WizardStep & { section: string }

interface SteppedEditorProps extends Pick<WizardProps, 'review'> {
  /**
   * Each part holds the props for one component: the panel around both views, the full form and
   * the wizard.
   */
  form: Pick<FormState<object>, 'panel' | 'fullForm' | 'wizard'>
  title: string
  intro: string
  steps: readonly EditorStep[]
  submitLabel: string
  onClose: () => void
}

/** Shows the same fields as a full form or as a wizard. */
export function SteppedEditor({ form, title, intro, steps, review, submitLabel, onClose }: SteppedEditorProps) {
  // The hook runs on every render, but only its first answer counts, so a changed default does not
  // switch an editor that is already open.
  const [mode, setMode] = useState(useDefaultFormMode())
  return (
    <EditorPanel open onOpenChange={onClose} title={title} {...form.panel}>
      {(cancel) =>
        mode === 'wizard' ? (
          <Wizard
            steps={steps}
            review={review}
            finishLabel={submitLabel}
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
            {...form.wizard}
          />
        ) : (
          <FullForm
            submitLabel={submitLabel}
            onUseWizard={() => setMode('wizard')}
            onCancel={cancel}
            {...form.fullForm}
          >
            <HelpText>{intro}</HelpText>
            {steps.map(({ id, section, render }) => (
              <FormSection key={id} title={section}>
                {render(form.wizard.validation)}
              </FormSection>
            ))}
          </FullForm>
        )
      }
    </EditorPanel>
  )
}
