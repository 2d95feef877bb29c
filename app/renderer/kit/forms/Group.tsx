import type { ReactNode } from 'react'
import { SectionHeader, type SectionHeaderProps } from '../display/SectionHeader.tsx'
import { SettingsGroup } from './SettingsGroup.tsx'

export interface GroupProps extends Partial<SectionHeaderProps> {
  /** Lets the settings search lead to the whole group. */
  settingKey?: string
  children: ReactNode
}

/** Rows in a common frame, with an optional heading. */
export function Group({ title, description, action, settingKey, children }: GroupProps) {
  return (
    <section id={settingKey && `setting-${settingKey}`} className="flex flex-col gap-2">
      {title && <SectionHeader title={title} description={description} action={action} />}
      <SettingsGroup>{children}</SettingsGroup>
    </section>
  )
}
