import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../bridge.ts'

/** The first profile is made with an English name, which nobody chose. It is shown in the window's language. */
export function useProfiles() {
  const { t } = useTranslation('profile')
  return useQuery({
    queryKey: ['profiles'],
    queryFn: () => invoke('profiles.list'),
    staleTime: 0,
    select: ({ profiles }) =>
      profiles.map((profile) => (profile.name === 'Default' ? { ...profile, name: t('default') } : profile)),
  })
}
