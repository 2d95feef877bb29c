/*
 * Lists the saved workspace templates and lets the person open, rename or delete them. The rows
 * come from a query, while two pieces of local state mark the row being renamed and the row whose
 * deletion is waiting for a second click. Opening closes the dialog once it has succeeded;
 * renaming and deleting leave it open. The buttons that open and delete go through once, which
 * ignores the further clicks of a double click.
 */
import { type MouseEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { messageOf } from '#core-model/errors'
import { byName } from '../../../format/collate.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { useEntities } from '../../../state/queries.ts'
import { isBlank } from '../../../validation/fields.ts'
import { notifyError, notifyPaneLimit } from '../../../workspace/notices.ts'
import { deleteTemplate, openTemplate, renameTemplate } from '../../../workspace/templates.ts'
import { RenameField } from '../RenameField.tsx'

export function TemplatesDialog({ close }: QueuedProps<'templates'>) {
  const { t } = useTranslation(['terminal', 'common'])
  // Stays undefined until loaded, which is how the list tells loading from having no templates.
  const { data: templates, error } = useEntities('workspace_template')
  /** As it was when the person began to rename it. */
  const [renaming, setRenaming] = useState<EntityView<'workspace_template'>>()
  /** The row whose next click deletes it. */
  const [armedId, setArmedId] = useState<string>()

  // Compares the object itself, so a late save ends only the renaming it belongs to. If row A is
  // saved while B is being renamed, B's field stays open.
  function rename(template: NonNullable<typeof renaming>, name: string): void {
    // By the time this is saved, the person may be renaming another row.
    const end = () => setRenaming((current) => (current === template ? undefined : current))
    // A blank name is not saved. After a failure end does not run, so the field stays open for
    // another try.
    if (!isBlank(name)) renameTemplate(template, name).then(end, notifyError)
  }

  function remove(template: EntityView<'workspace_template'>): void {
    const { id } = template
    // Both lines use armedId as it was at the last render. The first click finds another id or
    // none and arms the row; the next finds its own id, disarms the row and deletes. Clicking
    // delete on another row moves the mark there, so only one row is armed at a time.
    setArmedId(armedId === id ? undefined : id)
    if (armedId === id) void deleteTemplate(template)
  }

  return (
    <Dialog
      open
      onOpenChange={close}
      size="lg"
      title={t('templates.title')}
      footer={
        <Button variant="primary" onClick={close}>
          {t('dialog.close')}
        </Button>
      }
    >
      {error ? (
        <ErrorText>{messageOf(error)}</ErrorText>
      ) : !templates?.length ? (
        <p className="py-3 text-muted">{t(templates ? 'templates.empty' : 'common:app.loading')}</p>
      ) : (
        <ul className="max-h-80 divide-y overflow-y-auto rounded-lg border">
          {templates.toSorted(byName).map((template) => {
            // The row is matched to renaming by id and not by object, because a refreshed list may
            // bring a new object for the same template.
            const { id, name, tabs } = template
            return (
              <li key={id} aria-label={name} className="flex h-11 items-center gap-1.5 pr-2 pl-3">
                {renaming?.id === id ? (
                  <RenameField
                    label={t('templates.name')}
                    name={name}
                    className="-ml-1.5 h-control-sm flex-1 px-1.5"
                    onCommit={(text) => rename(renaming, text)}
                    onCancel={() => setRenaming(undefined)}
                  />
                ) : (
                  <span title={name} className="flex-1 truncate font-medium">
                    {name}
                  </span>
                )}
                <span className="mx-1.5 shrink-0 text-sm text-muted">
                  {t('templates.tabs', { count: tabs.length })}
                </span>
                <Button size="sm" variant="primary" onClick={once(() => openTemplate(id).then(close, notifyPaneLimit))}>
                  {t('templates.open')}
                </Button>
                <Button size="sm" onClick={() => setRenaming(template)}>
                  {t('templates.rename')}
                </Button>
                <Button
                  size="sm"
                  variant={armedId === id ? 'danger' : 'caution'}
                  onClick={once(() => remove(template))}
                >
                  {t(armedId === id ? 'templates.confirmDelete' : 'templates.delete')}
                </Button>
              </li>
            )
          })}
        </ul>
      )}
    </Dialog>
  )
}

/** A double click must neither open every session twice nor confirm its own deletion. */
const once = (act: () => unknown) => (event: MouseEvent) => {
  // For a click, detail is the number of clicks in quick succession: 1 for the first, 2 for the
  // second of a double click. Pressing the button by keyboard gives 0, so the test must let that
  // through as well.
  if (event.detail <= 1) act()
}
