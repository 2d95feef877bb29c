import { EyeOff } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PreviewInfo } from '#contract/ipc/views/files'
import type { FsEntry } from '#core-model/files/fs-entry'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { formatBytes, formatMtime } from '../../../format/bytes.ts'
import { shownName } from '#core-model/text/shown-name'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { ChevronIcon, WarningIcon, icon } from '../../../kit/icons.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { isAppBlocked, useCloseOnLock } from '../../../state/lock.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import { basename } from '../../../workspace/files/paths.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { replaceFileDialog } from '../dialogs/file-dialog.ts'
import { isFileLike } from '../pane/entries.ts'
import { download } from '../pane/pane-actions.ts'
import { type PaneModel, usePane } from '../pane/pane-model.ts'
import type { Folder } from '../pane/pane-state.ts'
import { Opening } from './Opening.tsx'
import { TextSurface, readOnlyText } from './TextSurface.tsx'

interface PreviewDialogProps {
  pane: PaneModel
  folder: Folder
  path: string
  onClose: () => void
}

export function PreviewDialog({ pane, folder, path, onClose }: PreviewDialogProps) {
  const { t } = useTranslation(['sftp', 'common'])
  const fsTarget = usePane(pane, (state) => state.fsTarget)
  const entries = usePane(pane, (state) => state.folder?.sortedEntries)
  const files = useMemo(() => entries?.filter(isFileLike) ?? [], [entries])
  const { info, error } = usePreview(fsTarget, path)
  const body = useRef<HTMLDivElement>(null)
  // A video would otherwise keep playing behind the lock screen.
  useCloseOnLock(onClose)

  const index = files.findIndex((file) => file.path === path)
  const [previous, entry, next] = index < 0 ? [] : [files[index - 1], files[index], files[index + 1]]
  const name = shownName(entry?.name ?? basename(path))
  const { size, mtime } = info ?? entry ?? {}

  function show(file: FsEntry | undefined): void {
    if (!file) return
    pane.dispatch({ type: 'click', path: file.path })
    replaceFileDialog({ kind: 'preview', path: file.path })
  }

  // On the window, because nothing has the focus after the focused button was disabled.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event
    if (event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented || isAppBlocked()) return
    if (!(target instanceof Element)) return
    if (target !== document.body && !body.current?.closest('[role=dialog]')?.contains(target)) return
    if (key === 'F3') onClose()
    else if (target.matches('video, audio, [role=textbox]')) return
    else if (key === 'ArrowLeft') show(previous)
    else if (key === 'ArrowRight') show(next)
    else return
    event.preventDefault()
  })
  useEffect(() => {
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [])

  return (
    <Dialog
      open
      size="full"
      title={name}
      description={[size !== undefined && formatBytes(size), mtime && formatMtime(mtime)].filter(Boolean).join(' · ')}
      onOpenChange={onClose}
      footer={
        <>
          <div className="mr-auto flex items-center gap-2">
            <IconButton
              variant="secondary"
              label={t('preview.previous')}
              disabled={!previous}
              onClick={() => show(previous)}
            >
              <ChevronIcon direction="left" />
            </IconButton>
            <IconButton variant="secondary" label={t('preview.next')} disabled={!next} onClick={() => show(next)}>
              <ChevronIcon />
            </IconButton>
            {entry && (
              <span className="text-sm text-muted tabular-nums">
                {t('preview.position', { index: index + 1, total: files.length })}
              </span>
            )}
          </div>
          {entry && fsTarget?.kind === 'sftp' && (
            <>
              <Button onClick={() => void download(pane, folder, [entry])}>{t('menu.download')}</Button>
              <Button onClick={() => replaceFileDialog({ kind: 'openWith', entry })}>{t('menu.openWith')}</Button>
              {info?.kind === 'text' && (
                <Button onClick={() => replaceFileDialog({ kind: 'editText', path })}>{t('menu.edit')}</Button>
              )}
            </>
          )}
          <Button autoFocus variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      <div ref={body} data-shortcuts="local" className="flex min-h-0 flex-1 flex-col">
        {info ? (
          <PreviewContent key={info.previewId} info={info} name={name} />
        ) : error ? (
          <EmptyState icon={<WarningIcon />} title={t('preview.failed')} description={shownName(error)} />
        ) : (
          <Opening>{t('preview.loading')}</Opening>
        )}
      </div>
    </Dialog>
  )
}

/** Keeps the preview of one file open. If the answer comes too late, that preview is closed, too. */
function usePreview(target: FsTarget | null, path: string): { info?: PreviewInfo; error?: string } {
  const [result, setResult] = useState<{ info?: PreviewInfo; error?: string; path: string }>()
  useEffect(() => {
    if (!target) return undefined
    let isWanted = true
    const opening = invoke('preview.open', { target, path })
    opening.then(
      (info) => isWanted && setResult({ info, path }),
      (error: unknown) => isWanted && setResult({ error: messageOf(error), path }),
    )
    return () => {
      isWanted = false
      setResult(undefined)
      ignoreFailure(opening.then(({ previewId }) => invoke('preview.close', { previewId })))
    }
  }, [target, path])
  return result?.path === path ? result : {}
}

const NoPreviewIcon = icon(EyeOff)
const PLAYER = { controls: true, controlsList: 'nodownload noremoteplayback', disableRemotePlayback: true }

function PreviewContent({ info, name }: { info: PreviewInfo; name: string }) {
  const { t } = useTranslation('sftp')
  const { kind, mime, url = '', text = '', reason = 'unsupported', maxBytes = 0 } = info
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
  if (mime === 'image/svg+xml') return <DrawingFrame {...media} label={t('preview.imageAlt', { name })} />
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

const DRAWING_STYLE =
  '<style>body { margin: 0 } img { display: block; width: 100%; height: 100vh; object-fit: scale-down }</style>'

/**
 * A drawing of a few kilobytes can repeat its parts a billion times. The browser gives a sandboxed frame a process of
 * its own, so that the terminals beside it are not held up. It takes no clicks, and so never the focus.
 */
const DrawingFrame = ({ src, label, onError }: { src: string; label: string; onError: () => void }) => (
  <iframe
    // React does not pass on this event of a frame.
    ref={(frame) => {
      if (frame) frame.onerror = onError
    }}
    sandbox=""
    tabIndex={-1}
    title={label}
    srcDoc={`${DRAWING_STYLE}<img src="${src}" alt="">`}
    className="pointer-events-none min-h-0 flex-1 rounded-md bg-hover [color-scheme:normal]"
  />
)
