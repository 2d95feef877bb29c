/*
 * Lists the custom terminal themes and lets the user create, import, edit and delete them. New,
 * imported and existing themes all become a draft, which opens the editor in place of the list.
 * Saving and deleting both go through the `customThemes` setting row, as functions that compute
 * the next list from the stored one. Deleting passes through a confirmation first.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { CustomTerminalTheme } from '#core-model/settings/settings-records'
import { Button } from '../../../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../../../kit/display/EmptyState.tsx'
import { PaletteIcon } from '../../../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../../../../kit/layers/toast.ts'
import { PageFrame } from '../../../../../kit/screens/PageFrame.tsx'
import { useTerminalTheme } from '../../../colour/terminal-look.ts'
import { FileButton } from '../../../rows/FileButton.tsx'
import { useSettingRow } from '../../../rows/SettingRows.tsx'
import { type Draft, draftFrom, withTheme } from './draft.ts'
import { ThemeEditor } from './ThemeEditor.tsx'

export function CustomThemesPanel({ onBack }: { onBack: () => void }) {
  const { t } = useTranslation('settings')
  const { value: themes, save } = useSettingRow('customThemes')
  const baseTheme = useTerminalTheme()
  // While set, the editor replaces the list. The draft and the title are stored together because
  // the title depends on how the editor was opened.
  const [editing, setEditing] = useState<{ initial: Draft; title: string }>()
  // The theme awaiting confirmation; undefined keeps the dialog closed.
  const [deleting, setDeleting] = useState<CustomTerminalTheme>()
  const create = (initial: Draft) => setEditing({ initial, title: t('customThemes.createTitle') })
  // Passes the id along, unlike the draft for a new theme, so that the saved result can be matched
  // to the stored theme.
  const edit = (theme: CustomTerminalTheme) =>
    setEditing({ initial: draftFrom(theme, theme.name, theme.id), title: t('customThemes.editorTitle') })

  async function importFile(file: File) {
    try {
      // Loaded on demand, so the file reader costs nothing until someone imports. A failure to
      // load it ends in the same catch as an unreadable file.
      const { readThemeFile } = await import('./theme-file.ts')
      // Opens the editor with the imported draft; nothing is stored until the user saves there.
      create(await readThemeFile(file))
    } catch (error) {
      const title = t('customThemes.importFailed', { name: file.name })
      toast({ title, description: messageOf(error), variant: 'error' })
    }
  }

  async function store(theme: CustomTerminalTheme) {
    // Closes the editor only when the save reports success. Otherwise it stays open and the user's
    // draft is kept.
    if (await save((stored) => withTheme(stored, theme))) setEditing(undefined)
  }

  function remove(theme: CustomTerminalTheme) {
    // Closes the dialog at once, without waiting for the save.
    setDeleting(undefined)
    // Matches by id, so another theme with the same name stays.
    void save((stored) => stored.filter(({ id }) => id !== theme.id))
  }

  // Has to come after the hooks above, since React needs the same hooks on each render. Returning
  // to the list unmounts the editor, so each opening starts from its own initial draft.
  if (editing)
    return <ThemeEditor {...editing} onSave={(theme) => void store(theme)} onCancel={() => setEditing(undefined)} />
  return (
    <PageFrame
      title={t('customThemes.title')}
      onBack={onBack}
      backLabel={t('customThemes.back')}
      toolbar={
        <>
          <Button autoFocus variant="primary" onClick={() => create(draftFrom(baseTheme, t('customThemes.newName')))}>
            {t('customThemes.new')}
          </Button>
          <FileButton accept=".itermcolors,.json,application/json" onFile={importFile}>
            {t('customThemes.import')}
          </FileButton>
        </>
      }
    >
      {themes.length === 0 ? (
        <EmptyState icon={<PaletteIcon />} title={t('customThemes.title')} description={t('customThemes.empty')} />
      ) : (
        <ul aria-label={t('customThemes.title')} className="divide-y rounded-lg border bg-surface">
          {themes.map((theme) => (
            <li key={theme.id} className="flex h-12 items-center gap-2 px-3 [content-visibility:auto]">
              <span
                aria-hidden
                style={{ color: theme.foreground, backgroundColor: theme.background }}
                className="rounded-md border px-2 py-1 font-mono text-sm"
              >
                $_
              </span>
              <span className="flex-1 truncate pl-1">{theme.name}</span>
              <Button size="sm" onClick={() => edit(theme)}>
                {t('customThemes.edit')}
              </Button>
              <Button size="sm" variant="caution" onClick={() => setDeleting(theme)}>
                {t('customThemes.delete')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      {deleting && (
        <ConfirmDialog
          open
          destructive
          title={t('customThemes.deleteTitle', { name: deleting.name })}
          description={t('customThemes.deleteMessage')}
          confirmLabel={t('customThemes.delete')}
          onConfirm={() => remove(deleting)}
          onCancel={() => setDeleting(undefined)}
        />
      )}
    </PageFrame>
  )
}
