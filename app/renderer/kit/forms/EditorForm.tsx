import type { ReactNode } from 'react'
import { ErrorText } from '../display/ErrorText.tsx'
import { Form, type FormProps } from './Form.tsx'

export interface EditorFormProps extends Pick<FormProps, 'onSubmit' | 'children'> {
  /** Why the last save failed. */
  error?: string | null
  actions: ReactNode
}

/** What `FullForm` and `Wizard` share: fields that scroll over a footer that stays, both as wide as the panel. */
export function EditorForm({ error, actions, children, ...form }: EditorFormProps) {
  return (
    <Form {...form} className="-mx-5 -mt-1 flex min-h-0 flex-1 flex-col">
      <div className="relative flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-5 pt-1 pb-5">{children}</div>
      {(error || actions) && (
        <div className="flex flex-col gap-3 border-t px-5 pt-4">
          {error && <ErrorText>{error}</ErrorText>}
          {actions && <div className="flex flex-wrap items-center justify-end gap-2">{actions}</div>}
        </div>
      )}
    </Form>
  )
}
