import type { ComponentProps } from 'react'

export interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  /** Undefined while the form cannot be submitted. */
  onSubmit: (() => unknown) | undefined
}

/** A form that validates its own fields and never navigates. */
export function Form({ onSubmit, ...props }: FormProps) {
  return (
    <form
      noValidate
      autoComplete="off"
      {...props}
      onSubmit={(event) => {
        event.preventDefault()
        // React would also submit the surrounding form, such as the editor that opened a dialog.
        event.stopPropagation()
        onSubmit?.()
      }}
    />
  )
}
