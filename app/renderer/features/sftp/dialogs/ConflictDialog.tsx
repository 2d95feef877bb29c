/*
 * Turns a prompt about two versions of a file into a choice of up to four buttons and answers it
 * through respond. The payload decides what is shown: the kind of transfer picks one of three text
 * tables, and the two entries decide which buttons make sense. Both entries are then laid side by
 * side, with a badge on the one modified later. The only state held here is the apply-to-all
 * checkbox, whose value is sent along with whichever action is clicked.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { EDIT_IN_PLACE_XFER_PREFIX } from '#core-model/files/edit-in-place'
import { formatBytes, formatMtime } from '../../../format/bytes.ts'
import { shownName } from '#core-model/text/shown-name'
import type { PromptProps } from '../../../frame/registry.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { takesKeys } from '../../../kit/layers/focus.ts'
import { Notice } from '../../../kit/display/Notice.tsx'
import { UnaskedDialog } from '../../../kit/layers/UnaskedDialog.tsx'
import { basename } from '../../../workspace/files/paths.ts'
import { isDirLike } from '../pane/entries.ts'

/**
 * Texts for an ordinary transfer. The tables must keep the same keys, because the dialog looks
 * texts up by action name as well as by field. replaceVariant is a button style, not a translation
 * key.
 */
const TRANSFER = {
  title: 'conflict.title',
  existing: 'conflict.existing',
  incoming: 'conflict.incoming',
  applyToAll: 'conflict.applyToAll',
  cancel: 'conflict.cancel',
  skip: 'conflict.skip',
  keepBoth: 'conflict.keepBoth',
  replace: 'conflict.replace',
  replaceVariant: 'danger',
} as const

const SAVED_EDIT = {
  title: 'editInPlace.uploadTitle',
  existing: 'editInPlace.remote',
  incoming: 'editInPlace.local',
  applyToAll: 'editInPlace.uploadAll',
  cancel: 'editInPlace.stop',
  skip: 'editInPlace.notNow',
  keepBoth: 'editInPlace.keepRemoteCopy',
  replace: 'editInPlace.upload',
  replaceVariant: 'primary',
} as const

/**
 * Overwriting a changed remote file gets the danger style, unlike a plain upload; the other texts
 * come from SAVED_EDIT.
 */
const CHANGED_EDIT = { ...SAVED_EDIT, replace: 'editor.overwrite', replaceVariant: 'danger' } as const

/**
 * The order of the footer buttons. Each action is also a key of the text tables and of isOffered,
 * so a new one needs an entry in both.
 */
const ACTIONS = ['cancel', 'skip', 'keepBoth', 'replace'] as const

/** Asks about an existing file at a transfer's destination, or about a saved file that has changed on the host. */
export function ConflictDialog({ prompt: { payload }, respond }: PromptProps<'xfer-conflict'>) {
  const { t } = useTranslation('sftp')
  const [applyToAll, setApplyToAll] = useState(false)
  const { xferId, host, path, existing, incoming, changedOnHost } = payload
  // Nothing but the prefix of the id marks an upload of a file edited in place.
  const isEdit = xferId.startsWith(EDIT_IN_PLACE_XFER_PREFIX)
  // True when a folder stands where something other than a folder should go. Without an existing
  // entry it is undefined, which counts as false, so Replace stays on offer.
  const isFolderInTheWay = existing && isDirLike(existing) && !isDirLike(incoming)
  // A missing existing entry leaves cancel, skip and replace. A folder in the way of a file leaves
  // cancel, skip and keepBoth.
  const isOffered = { cancel: true, skip: true, keepBoth: existing !== undefined, replace: !isFolderInTheWay }
  // changedOnHost is tested first, since a changed file would otherwise get the milder SAVED_EDIT
  // texts.
  const texts = changedOnHost ? CHANGED_EDIT : isEdit ? SAVED_EDIT : TRANSFER
  return (
    <UnaskedDialog
      size={isEdit ? 'lg' : 'md'}
      title={t(texts.title)}
      description={
        <>
          {host && <span className="block font-semibold text-text">{host}</span>}
          <span className="font-mono text-sm">{shownName(path)}</span>
        </>
      }
      footer={ACTIONS.filter((action) => isOffered[action]).map((action) => (
        <Button
          key={action}
          {...(action === 'skip' && takesKeys)}
          variant={action === 'replace' ? texts.replaceVariant : 'secondary'}
          onClick={() => respond({ action, applyToAll })}
        >
          {t(texts[action])}
        </Button>
      ))}
    >
      {changedOnHost && (
        <Notice tone="warning" title={t('editor.changedTitle', { name: shownName(basename(path)) })}>
          {t('editor.changedBody')}
        </Notice>
      )}
      <div className="grid grid-cols-2 gap-3">
        <Side title={t(texts.existing)} entry={existing} isNewer={isNewer(existing, incoming)} />
        <Side title={t(texts.incoming)} entry={incoming} isNewer={isNewer(incoming, existing)} />
      </div>
      <Checkbox
        label={t(texts.applyToAll)}
        help="sftp.conflictAll"
        checked={applyToAll}
        onCheckedChange={setApplyToAll}
      />
    </UnaskedDialog>
  )
}

/** A host knows only whole seconds. */
const isNewer = (entry?: FsEntry, other?: FsEntry) =>
  entry !== undefined && other !== undefined && Math.floor(entry.mtime / 1000) > Math.floor(other.mtime / 1000)

/**
 * The caller works out isNewer, as it takes both entries. Times are in milliseconds and compared
 * as whole seconds: 5900 against 5000 is 5 against 5, so neither side gets the badge, while 6000
 * against 5900 is 6 against 5. A missing entry shows the "gone" text and no time.
 */
function Side({ title, entry, isNewer }: { title: string; entry?: FsEntry; isNewer: boolean }) {
  const { t } = useTranslation('sftp')
  return (
    <div className="rounded-lg border px-3 py-2">
      <h3 className="pb-1 font-semibold">
        {`${title} `}
        {isNewer && <Badge>{t('conflict.newer')}</Badge>}
      </h3>
      <p>{entry ? formatBytes(entry.size) : t('editInPlace.gone')}</p>
      {entry && <p className="text-muted">{formatMtime(entry.mtime)}</p>}
    </div>
  )
}
