/*
 * Lays out one form control with its label, help button and notes, and tells the control through
 * `FieldContext` whether it is required, invalid and described by a note. The wrapper's data
 * attributes are a contract with other components: `InheritedHint` finds its field by
 * `data-field`, and `FieldRow` arranges its grid by `data-noted`.
 */
import type { ReactNode, Ref } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { ErrorText } from '../display/ErrorText.tsx'
import { FieldContext } from '../controls/field-context.ts'
import { helpScope } from '../help/help-scope.ts'
import { HelpText } from '../display/HelpText.tsx'
import { InfoTip } from '../help/InfoTip.tsx'
import { InheritedHint, type InheritedHintProps } from './InheritedHint.tsx'

export interface FieldProps extends InheritedHintProps {
  label: ReactNode
  /** The id of the control inside. */
  htmlFor: string
  children: ReactNode
  help?: HelpId
  hint?: ReactNode
  error?: ReactNode
  /**
   * Adds a star that screen readers skip, since the control learns of it through the context.
   */
  required?: boolean
  /** This and the next come from `useForm`. */
  onBlur?: () => void
  /**
   * Receives the wrapper around label, control and notes, not the control itself.
   */
  registerField?: Ref<HTMLDivElement>
}

export function Field(props: FieldProps) {
  const { label, htmlFor, children, help, hint, error, required = false, inherited, onClearOverride } = props
  const { onBlur, registerField } = props
  // For `htmlFor` "port" this is "port-error" with an error and "port-hint" without. An error thus
  // replaces the hint as the control's description, matching what is visible, while the hidden
  // hint keeps its own id.
  const noteId = `${htmlFor}-${error ? 'error' : 'hint'}`
  return (
    <div
      data-field=""
      data-noted={Boolean(error || hint || inherited || onClearOverride) || undefined}
      ref={registerField}
      onBlur={onBlur}
      {...(help && helpScope)}
      className="flex min-w-0 flex-col gap-1.5"
    >
      <div className="flex items-center gap-1 text-sm font-medium">
        <label htmlFor={htmlFor}>{label}</label>
        {required && (
          <span aria-hidden className="text-muted">
            *
          </span>
        )}
        {help && <InfoTip help={help} label={label} />}
      </div>
      <FieldContext value={{ describedBy: error || hint ? noteId : undefined, invalid: Boolean(error), required }}>
        {children}
      </FieldContext>
      {(inherited || onClearOverride) && <InheritedHint inherited={inherited} onClearOverride={onClearOverride} />}
      {error && (
        <ErrorText small id={noteId}>
          {error}
        </ErrorText>
      )}
      {/* Only hidden: a dialog takes the focus if something is removed while Tab moves it from field to field. */}
      {hint && (
        <HelpText id={`${htmlFor}-hint`} hidden={Boolean(error)}>
          {hint}
        </HelpText>
      )}
    </div>
  )
}
