import type { ReactNode } from 'react'
import { SectionHeader, type SectionHeaderProps } from '../display/SectionHeader.tsx'
import { SettingsGroup } from './SettingsGroup.tsx'

export interface GroupProps extends Partial<SectionHeaderProps> {
  /** A search hit on this setting lands on the whole group. */
  settingKey?: string
  children: ReactNode
}

/** Rows in one frame, under a heading if there is a title. */
export function Group({ title, description, action, settingKey, children }: GroupProps) {
  return (
    <section id={settingKey && `setting-${settingKey}`} className="flex flex-col gap-2">
      {title && <SectionHeader title={title} description={description} action={action} />}
      <SettingsGroup>{children}</SettingsGroup>
    </section>
  )
}
