/*
 * Shows the tags sorted by name in a dialog where each one can be renamed or deleted. Every row is
 * a form with its own draft and reports to the dialog whether it holds an unsaved name, and the
 * dialog counts as dirty while such a report stands. A saved or deleted tag is not changed in
 * local state: the rows follow the tags that come in as props.
 */
import { useCallback, useEffect, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Tag } from '#core-model/hosts/hosts'
import { TAG_NAME_MAX } from '#core-model/records/record-name'
import { tagKey } from '#core-model/records/tags'
import { byName } from '../../../format/collate.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { VaultBadge } from '../../../kit/display/VaultBadge.tsx'
import { Fields } from '../../../kit/forms/Fields.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { VaultNote } from '../../../kit/forms/VaultNote.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog, useRequestClose } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { updateEntity, useViewOnly } from '../../../state/entities.ts'
import { deleteRecords } from '../../../workspace/deletion.ts'
import { tagCounts } from '../model/tags.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'

export function TagManager({ library: { hosts, tags }, onDeleted, onClose }: HostsDialogProps<'tags'>) {
  const { t } = useTranslation('hosts')
  const counts = useMemo(() => tagCounts(hosts), [hosts])
  /** The ids of the tags with a typed name that is not saved yet. */
  const [unsaved, setUnsaved] = useState<readonly string[]>([])
  // Removes the id before adding it again, so repeated reports leave no duplicates. The function
  // must stay the same between renders: the rows' effects depend on it, and a new one each time
  // would run them, set this state and render again without end.
  const noteUnsaved = useCallback(
    (id: string, isUnsaved: boolean) =>
      setUnsaved((ids) => [...ids.filter((other) => other !== id), ...(isUnsaved ? [id] : [])]),
    [],
  )
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dirty={unsaved.length > 0}
      title={t('tags.title')}
      description={t('tags.description')}
      footer={<CloseButton />}
    >
      {tags.length === 0 ? (
        <p className="text-muted">{t('tags.empty')}</p>
      ) : (
        <div {...helpScope} className="flex flex-col gap-1.5">
          <div className="flex items-center gap-1 text-sm font-medium">
            {t('tags.name')}
            <InfoTip help="tag.name" />
          </div>
          {tags.toSorted(byName).map((tag) => (
            <TagRow
              key={tag.id}
              tag={tag}
              tags={tags}
              count={counts.get(tag.id) ?? 0}
              onUnsaved={noteUnsaved}
              onDeleted={onDeleted}
            />
          ))}
        </div>
      )}
    </Dialog>
  )
}

/**
 * Goes through useRequestClose instead of onClose, so that a dirty dialog can ask before typed
 * names are lost.
 */
function CloseButton() {
  const { t } = useTranslation('hosts')
  return (
    <Button variant="primary" onClick={useRequestClose()}>
      {t('tags.close')}
    </Button>
  )
}

interface TagRowProps {
  tag: Tag
  tags: readonly Tag[]
  /** The number of hosts with this tag. */
  count: number
  onUnsaved: (tagId: string, isUnsaved: boolean) => void
  onDeleted: (tagId: string) => void
}

function TagRow({ tag, tags, count, onUnsaved, onDeleted }: TagRowProps) {
  const { t } = useTranslation(['hosts', 'common'])
  const errorId = useId()
  const isReadOnly = useViewOnly(tag.vaultId)
  // `from` is the tag as it was when typing began, and further typing keeps it. Saving starts from
  // it, and a tag name that differs from it shows that the list has changed since. Each keystroke
  // builds the draft without `clashes`, which clears the error.
  const [draft, setDraft] = useState<{ text: string; from: Tag; clashes?: boolean }>()
  const [isAsking, setAsking] = useState(false)
  // Comparisons use the trimmed name, while the input shows the raw text. With the tag "db",
  // typing " db " is no change, and " mail " is saved as "mail".
  const name = (draft?.text ?? tag.name).trim()
  // The draft is kept until it is in the list, so that the old name does not flash after saving.
  if (draft && draft.from.name !== tag.name && name === tag.name) setDraft(undefined)

  const isUnsaved = name !== tag.name
  // The cleanup withdraws the report when the row goes away, for instance because its tag was
  // deleted. Otherwise the id would stay in the dialog's list and keep it dirty.
  useEffect(() => {
    onUnsaved(tag.id, isUnsaved)
    return () => onUnsaved(tag.id, false)
  }, [onUnsaved, tag.id, isUnsaved])

  const rename = useSubmit(!isReadOnly && name !== '' && isUnsaved, async () => {
    // Only tags of the same vault can clash, and names are compared by their keys: " WEB " clashes
    // with "web". The tag itself is left out, so that changing only the case of its name is
    // possible.
    const clashes = tags.some(
      (other) => other.id !== tag.id && other.vaultId === tag.vaultId && tagKey(other.name) === tagKey(name),
    )
    // A clash sends nothing and only marks the draft. The draft is not cleared after a save
    // either, so a failed save leaves the typed text in place for another try.
    if (clashes) setDraft(draft && { ...draft, clashes })
    else if (draft) await attempt(() => updateEntity(draft.from, { ...draft.from, name }))
  })
  const remove = useSubmit(true, async () => {
    // If the deletion does not succeed, the question stays open and the parent is not told.
    if (!(await deleteRecords([tag.id], t('common:actions.deleted', { name: tag.name })))) return
    setAsking(false)
    onDeleted(tag.id)
  })

  return (
    <Form aria-label={tag.name} className="flex flex-wrap items-center gap-x-2 gap-y-1" onSubmit={rename.submit}>
      <Fields busy={rename.isBusy} className="contents">
        <Input
          aria-label={t('tags.name')}
          aria-describedby={draft?.clashes ? errorId : undefined}
          className="w-0 flex-1"
          disabled={isReadOnly}
          invalid={draft?.clashes}
          maxLength={TAG_NAME_MAX}
          value={draft?.text ?? tag.name}
          onChange={({ target }) => setDraft({ text: target.value, from: draft?.from ?? tag })}
        />
      </Fields>
      <VaultBadge vaultId={tag.vaultId} />
      <span className="min-w-18 text-right text-sm text-muted">{t('tags.usedBy', { count })}</span>
      <Button type="submit" size="sm" busy={rename.isBusy} disabled={!rename.canSubmit}>
        {t('tags.rename')}
      </Button>
      <Button variant="text" size="sm" className="text-danger" disabled={isReadOnly} onClick={() => setAsking(true)}>
        {t('tags.delete')}
      </Button>
      {draft?.clashes && (
        <ErrorText small id={errorId} className="w-full">
          {t('tags.duplicate')}
        </ErrorText>
      )}
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('tags.deleteTitle', { name: tag.name })}
        description={t('tags.deleteDescription', { count })}
        busy={remove.isBusy}
        onConfirm={remove.submit}
        onCancel={() => setAsking(false)}
      >
        <VaultNote vaultIds={[tag.vaultId]} use="delete" />
      </ConfirmDialog>
    </Form>
  )
}
