import { resolveOs } from '#core-model/hosts/os-catalogue'
import { OsIcon } from './OsIcon.tsx'

/** The tile of a host: the mark of its system, or a plain server while that is unknown. */
export function HostGlyph({ host, size }: { host: Parameters<typeof resolveOs>[0]; size?: 'sm' | 'lg' }) {
  const os = resolveOs(host)
  return <OsIcon icon={os?.icon ?? 'server'} label={os?.label} osId={os?.id} size={size} />
}
