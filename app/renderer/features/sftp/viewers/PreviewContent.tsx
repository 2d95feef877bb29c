import { EyeOff } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PreviewInfo } from '#contract/ipc/views/files'
import { formatBytes } from '../../../format/bytes.ts'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { icon } from '../../../kit/icons.tsx'
import { readOnlyText } from './text-state.ts'
import { TextSurface } from './TextSurface.tsx'

const NoPreviewIcon = icon(EyeOff)
const PLAYER = { controls: true, controlsList: 'nodownload noremoteplayback', disableRemotePlayback: true }

export function PreviewContent({ info, name }: { info: PreviewInfo; name: string }) {
  const { t } = useTranslation('sftp')
  const { kind, url, text = '', reason = 'unsupported', maxBytes = 0 } = info
  const [isBroken, setBroken] = useState(false)
  const state = useMemo(() => readOnlyText(text), [text])
  const media = { src: url, onError: () => setBroken(true) }

  if (kind === 'none' || isBroken)
    return (
      <EmptyState
        icon={<NoPreviewIcon />}
        title={t('preview.noneTitle')}
        description={t(`preview.refused.${isBroken ? 'broken' : reason}`, { max: formatBytes(maxBytes) })}
      />
    )
  if (kind === 'text') return <TextSurface label={t('preview.textLabel', { name })} initial={state} />
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center rounded-md bg-hover p-2 *:max-h-full *:max-w-full">
      {kind === 'image' && <img {...media} draggable={false} alt={t('preview.imageAlt', { name })} />}
      {kind === 'video' && (
        <video {...media} {...PLAYER} disablePictureInPicture aria-label={t('preview.videoLabel', { name })} />
      )}
      {kind === 'audio' && (
        <audio {...media} {...PLAYER} aria-label={t('preview.audioLabel', { name })} className="w-xl" />
      )}
    </div>
  )
}
