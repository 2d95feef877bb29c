import { type ReactNode, useEffect, useRef } from 'react'
import { ErrorText } from '../display/ErrorText.tsx'
import { firstControl, firstField } from '../layers/focus.ts'
import { Fields } from './Fields.tsx'
import { Form, type FormProps } from './Form.tsx'

export interface EditorFormProps extends Pick<FormProps, 'onSubmit' | 'children'> {
  /** The error of the last save. */
  error?: string | null
  actions: ReactNode
  busy?: boolean
}

/** The common layout of `FullForm` and `Wizard`: scrolling fields over a fixed footer, both as wide as the panel. */
export function EditorForm({ error, actions, busy, children, ...form }: EditorFormProps) {
  const fields = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The link that switched to this form is gone, and the focus with it. After a timeout, since a radio group cannot be
    // focused until its second render.
    const timer = setTimeout(() => {
      const { current } = fields
      if (!current?.contains(document.activeElement)) (firstField(current) ?? firstControl(current))?.focus()
    })
    return () => clearTimeout(timer)
  }, [])
  return (
    <Form {...form} className="-mx-5 -mt-1 flex min-h-0 flex-1 flex-col">
      <Fields
        ref={fields}
        busy={busy}
        className="relative flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-5 pt-1 pb-5"
      >
        {children}
      </Fields>
      {(error || actions) && (
        <div className="flex flex-col gap-3 border-t px-5 pt-4">
          {error && <ErrorText>{error}</ErrorText>}
          {actions && <div className="flex flex-wrap items-center justify-end gap-2">{actions}</div>}
        </div>
      )}
    </Form>
  )
}
