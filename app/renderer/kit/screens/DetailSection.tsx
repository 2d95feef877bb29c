/*
 * Sets a heading above its children, in a column with a small gap between them.
 */
import type { ReactNode } from 'react'
import { sectionTitleClass } from '../styles.ts'

export function DetailSection({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className={sectionTitleClass}>{title}</h3>
      {children}
    </section>
  )
}
