/*
 * Provides the scrolling grid and the titled sections in which gallery pages place their samples,
 * and a helper that turns plain values into labelled options.
 */
import type { ReactNode } from 'react'
import { FormSection } from '../kit/forms/FormSection.tsx'

export function Specimens({ children }: { children: ReactNode }) {
  return (
    <div className="relative grid h-full grid-cols-[repeat(auto-fill,minmax(24rem,1fr))] content-start gap-8 overflow-y-auto p-2">
      {children}
    </div>
  )
}

/** Small components of one kind, side by side. */
export function Specimen({ title, children }: { title: string; children: ReactNode }) {
  return (
    <FormSection title={title}>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </FormSection>
  )
}

export function optionsOf<Value extends string>(values: readonly Value[]) {
  // "web" becomes the value "web" with the label "Web"; only the first letter changes.
  return values.map((value) => ({ value, label: value.charAt(0).toUpperCase() + value.slice(1) }))
}
