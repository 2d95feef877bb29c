import type { ComponentProps } from 'react'

export interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  /** None while the form may not be sent. */
  onSubmit: (() => unknown) | undefined
}

/** A form that checks its own fields and never leaves the page. */
export function Form({ onSubmit, ...props }: FormProps) {
  return (
    <form
      noValidate
      autoComplete="off"
      {...props}
      onSubmit={(event) => {
        event.preventDefault()
        // Else a dialog's form would also send the editor that opened the dialog.
        event.stopPropagation()
        onSubmit?.()
      }}
    />
  )
}
