import { resolveOs } from '#core-model/hosts/os-catalogue'
import { OsIcon } from './OsIcon.tsx'

/** The icon of a host: the logo of its operating system, or a server while that is unknown. */
export function HostGlyph({ host, size }: { host: Parameters<typeof resolveOs>[0]; size?: 'sm' | 'lg' }) {
  const os = resolveOs(host)
  return <OsIcon icon={os?.icon ?? 'server'} label={os?.label} osId={os?.id} size={size} />
}
