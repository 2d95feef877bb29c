/*
 * Wraps the Radix checkbox with an optional label and help tip. The caller owns the checked state,
 * and each change is reported as a plain boolean. Since the box is a button and not a native
 * input, sending the form with Enter is rebuilt here by looking up the form's submit button.
 */
import { Checkbox as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { helpScope } from '../help/help-scope.ts'
import { CheckIcon, DashIcon } from '../icons.tsx'
import { InfoTip } from '../help/InfoTip.tsx'

export interface CheckboxProps extends Pick<
  Primitive.CheckboxProps,
  'id' | 'disabled' | 'aria-label' | 'aria-describedby'
> {
  checked: boolean | 'indeterminate'
  /**
   * Never receives `indeterminate`: a click on a box in that state reports true.
   */
  onCheckedChange: (checked: boolean) => void
  /** Without a label, pass an `aria-label`. */
  label?: ReactNode
  help?: HelpId
}

export function Checkbox({ onCheckedChange, label, help, ...props }: CheckboxProps) {
  // Radix shows the mark for both true and `indeterminate`, so the icon has to tell them apart.
  const Mark = props.checked === 'indeterminate' ? DashIcon : CheckIcon
  const box = (
    <Primitive.Root
      {...props}
      className="grid size-4 shrink-0 place-content-center rounded-sm border border-primary bg-primary text-on-primary disabled:cursor-not-allowed disabled:opacity-50 data-[state=unchecked]:border-border data-[state=unchecked]:bg-surface"
      onCheckedChange={(state) => onCheckedChange(state === true)}
      onKeyDown={({ key, currentTarget }) => key === 'Enter' && pressDefaultButton(currentTarget.form)}
    >
      <Primitive.Indicator>
        <Mark className="size-3 stroke-3" />
      </Primitive.Indicator>
    </Primitive.Root>
  )
  // The bare box is for callers that draw their own label around it; `help` is not shown then.
  if (!label) return box
  return (
    <div {...(help && helpScope)} className="relative flex items-start gap-1.5">
      <label className="group flex min-w-0 items-start gap-2 has-disabled:cursor-not-allowed">
        <span className="flex py-0.5">{box}</span>
        <span aria-disabled={props.disabled} className="group-has-disabled:opacity-50">
          {label}
        </span>
      </label>
      {help && (
        <span className="flex py-0.5">
          <InfoTip help={help} label={label} />
        </span>
      )}
    </div>
  )
}

/** Submits the form on Enter, like every other field. Radix hides the key from the browser. */
function pressDefaultButton(form: HTMLFormElement | null): void {
  // Outside a form the list is empty and Enter does nothing. The checkbox is itself among the
  // form's buttons, but has the type `button`, so the search passes over it.
  const buttons = Array.from(form?.elements ?? []).filter((element) => element instanceof HTMLButtonElement)
  buttons.find(({ type }) => type === 'submit')?.click()
}
