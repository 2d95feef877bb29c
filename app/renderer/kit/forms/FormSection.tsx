/*
 * Stacks fields under an optional heading. The description belongs to that heading, so without a
 * title it is not shown either.
 */
import type { ReactNode } from 'react'
import { SectionHeader } from '../display/SectionHeader.tsx'

export interface FormSectionProps {
  title?: ReactNode
  description?: ReactNode
  children: ReactNode
}

export function FormSection({ title, description, children }: FormSectionProps) {
  return (
    <section className="flex flex-col gap-3">
      {title && <SectionHeader title={title} description={description} />}
      {children}
    </section>
  )
}
