import { cn } from '../cn.ts'
import { ErrorIcon, type IconProps, InfoIcon, SuccessIcon, WarningIcon } from '../icons.tsx'

const SEVERITIES = {
  info: [InfoIcon, 'text-muted'],
  success: [SuccessIcon, 'text-success'],
  warning: [WarningIcon, 'text-warning'],
  error: [ErrorIcon, 'text-danger'],
} as const

/** Each severity has its own shape, for people who cannot distinguish the colours. */
export function SeverityIcon({ severity, className }: IconProps & { severity: keyof typeof SEVERITIES }) {
  const [Picture, colour] = SEVERITIES[severity]
  return <Picture className={cn(colour, className)} />
}
