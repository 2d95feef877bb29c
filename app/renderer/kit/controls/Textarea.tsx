/*
 * Shows a text area that takes its error and required state from the surrounding field and becomes
 * read-only while the form holds it.
 */
import { type ComponentProps, use } from 'react'
import { cn } from '../cn.ts'
import { type FieldControlProps, HeldContext, useFieldControl } from './field-context.ts'
import { fieldFrameClass, invalidClass } from '../styles.ts'

export interface TextareaProps extends ComponentProps<'textarea'>, FieldControlProps {
  /** Without a border, for use inside another editor. */
  bare?: boolean
}

export function Textarea({ invalid, required, bare = false, className, ...props }: TextareaProps) {
  // `required` is taken out of `props`, so it ends up as `aria-required` and does not start the
  // browser's own validation.
  const control = useFieldControl({ ...props, invalid, required })
  const isHeld = use(HeldContext)
  const frame = bare ? 'resize-none outline-none preset:w-full' : `${fieldFrameClass} ${invalidClass} px-2.5 py-1.5`
  return (
    <textarea
      rows={5}
      spellCheck={false}
      {...props}
      {...control}
      readOnly={props.readOnly || isHeld}
      className={cn('block preset:min-h-[5lh]', frame, className)}
    />
  )
}
