import { useQuery } from '@tanstack/react-query'
import { type KeyboardEvent, type MouseEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { filledSnippet } from '#core-model/snippets/snippet-template'
import { filterTexts, searchable } from '#core-model/text/search'
import { invoke } from '../../bridge.ts'
import { byName } from '../../format/collate.ts'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { PickRow } from '../../kit/controls/PickRow.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { Tabs } from '../../kit/controls/Tabs.tsx'
import { CodeText } from '../../kit/display/CodeText.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { CloseIcon } from '../../kit/icons.tsx'
import { firstControl } from '../../kit/layers/focus.ts'
import { holdToastRightInset } from '../../kit/layers/toast.ts'
import { VirtualList } from '../../kit/screens/VirtualList.tsx'
import { sectionTitleClass } from '../../kit/styles.ts'
import { useIsOwn, useSnippetsList } from '../../state/entities.ts'
import { forgetKept, useKept } from '../../state/kept.ts'
import { useSetting, useSettings } from '../../state/settings.ts'
import { useAppScheme } from '../../theme/theme.ts'
import { useHostTheme, useSessionAppearance } from '../../workspace/appearance.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { ThemeSample } from '../../workspace/highlight/ThemeSample.tsx'
import { notifyError } from '../../workspace/notices.ts'
import { type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import { commitSessionTheme, previewSessionTheme } from '../../workspace/runtime/look.ts'
import { openSnippetEditor } from '../../workspace/snippets/editor.ts'
import { RunInAllConfirm } from '../../workspace/snippets/RunInAllConfirm.tsx'
import {
  type RunInAllRequest,
  type SendMode,
  type Snippet,
  type SnippetValues,
  hasVariables,
  isCommand,
  isMacro,
  isNote,
  runInAllRequest,
  sendSnippet,
} from '../../workspace/snippets/sending.ts'
import { targetAt } from '../../workspace/snippets/targets.ts'
import { insertScripts } from '../../workspace/snippets/typing.ts'
import { VariableFields, defaultValues } from '../../workspace/snippets/VariableFields.tsx'
import { useIsConnected } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { openSidePanel, toggleSidePanel, useTerminalUi } from '../../workspace/terminal-ui.ts'
import { themeById, themeChoices } from '../../workspace/themes.ts'
import { returnKeyboard } from './keyboard.ts'
import { placeOf } from './place.ts'

const SNIPPET_ROW_HEIGHT = 76
const COMMAND_ROW_HEIGHT = 60

/** A panel beside the panes of a tab. It works on the focused terminal. */
export function SidePanel({ tab }: { tab: Tab }) {
  const { t } = useTranslation('terminal')
  const chosen = useTerminalUi(({ sidePanelTab }) => sidePanelTab)
  const focused = useTabsStore(({ panes }) => panes[tab.focusedPaneId])
  const pane = focused?.kind === 'terminal' ? focused : undefined
  useEffect(() => holdToastRightInset('21rem'), [])

  const content = useRef<HTMLElement>(null)
  const takesFocus = useTerminalUi(({ sidePanelTakesFocus }) => sidePanelTakesFocus)
  useEffect(() => {
    if (!takesFocus) return
    useTerminalUi.setState({ sidePanelTakesFocus: false })
    // The section that was shown before is still there for a moment, and would take the focus with it.
    const field = content.current?.querySelector<HTMLElement>('[role=tabpanel][data-state=active] input')
    ;(field ?? firstControl(content.current))?.focus()
  }, [takesFocus])

  const sections = [
    { value: 'snippets', label: t('side.snippets'), content: <SnippetsSection pane={pane} /> },
    { value: 'history', label: t('side.history'), content: <HistorySection pane={pane} /> },
    { value: 'themes', label: t('side.themes'), content: <ThemesSection tab={tab} pane={pane} /> },
  ] as const

  function close(): void {
    toggleSidePanel(false)
    returnKeyboard()
  }

  return (
    <aside
      ref={content}
      aria-label={t('side.title')}
      onKeyDown={(event) => event.key === 'Escape' && !event.defaultPrevented && returnKeyboard()}
      className="relative grid w-80 max-w-1/2 shrink-0 grid-cols-1 grid-rows-1 border-l bg-surface *:*:first:px-2"
    >
      <Tabs aria-label={t('side.title')} items={sections} value={chosen} onValueChange={openSidePanel} />
      <IconButton label={t('side.close')} onClick={close} className="absolute top-1 right-1 size-6 text-muted *:px-0!">
        <CloseIcon className="size-3.5" />
      </IconButton>
    </aside>
  )
}

/** All saved snippets, to use in the pane. */
function SnippetsSection({ pane }: { pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  const { data: snippets, isPending } = useSnippetsList()
  const [query, setQuery] = useState('')
  const [runInAll, setRunInAll] = useState<RunInAllRequest>()
  const all = useMemo(
    () =>
      (snippets ?? [])
        .toSorted(byName)
        .map((snippet) => ({ snippet, text: searchable(`${snippet.name}\n${snippet.script}`) })),
    [snippets],
  )
  const shown = useMemo(() => filterTexts(all, query), [all, query])

  return (
    <div className="flex h-full flex-col gap-2">
      <SearchField
        aria-label={t('snippets.search')}
        placeholder={t('snippets.search')}
        className="mx-3"
        value={query}
        onChange={setQuery}
      />
      <VirtualList
        items={shown}
        estimateSize={SNIPPET_ROW_HEIGHT}
        // Keyed, so that a row keeps the values typed into it.
        getKey={keyOf}
        className="flex-1 px-1.5"
        empty={!isPending && <p className="px-1.5 text-muted">{t('snippets.empty')}</p>}
        renderItem={({ snippet }) => <SnippetItem snippet={snippet} pane={pane} onRunInAll={setRunInAll} />}
      />
      <RunInAllConfirm run={runInAll} onClose={() => setRunInAll(undefined)} />
    </div>
  )
}

const keyOf = ({ snippet }: { snippet: { id: string } }): string => snippet.id

interface SnippetItemProps {
  snippet: Snippet
  pane: TerminalPane | undefined
  onRunInAll: (request: RunInAllRequest) => void
}

/** For a script with variables, the first click shows their fields, and the second one runs it. */
function SnippetItem({ snippet, pane, onRunInAll }: SnippetItemProps) {
  const { t } = useTranslation(['terminal', 'macro'])
  const { id: snippetId, vaultId, name, script } = snippet
  const [values, setValues] = useKept<SnippetValues | undefined>(snippetId, 'values', undefined)
  const isConnected = useIsConnected(pane?.paneId)
  const shown = values ? filledSnippet(script, values) : script

  async function act(action: SendMode | 'runInAll'): Promise<void> {
    if (!values && hasVariables(script)) return setValues(defaultValues(script))
    if (action === 'runInAll') onRunInAll(await runInAllRequest(snippet, values ?? {}))
    else await sendSnippet(snippet, action, values ?? {}, pane ? targetAt(pane.paneId, snippet) : null)
    forgetKept(snippetId)
  }
  const start = (action: SendMode | 'runInAll') => void act(action).catch(notifyError)
  const acts = (action: SendMode | 'runInAll') => once(() => start(action))
  const use = () => start(isNote(snippet) ? 'paste' : 'run')
  const edit = () => openSnippetEditor({ snippetId, ...(pane && { returnPaneId: pane.paneId }) })

  return (
    <div role="group" aria-label={name} className="group/row relative rounded-lg px-1.5 pb-1 hover:bg-hover">
      <div onDoubleClick={use} className="pt-2 pb-1">
        <div className="flex items-center gap-2">
          <p className="truncate font-semibold">{name}</p>
          <VaultBadge vaultId={vaultId} />
        </div>
        <p title={shown} className={cn('font-mono text-sm text-muted', values ? 'wrap-anywhere' : 'truncate')}>
          <CodeText>{shown}</CodeText>
        </p>
      </div>
      {values && (
        <Form className="py-1.5" onSubmit={use}>
          <VariableFields script={script} values={values} onChange={setValues} />
          {/* Without a submit button, Enter submits only a form with a single field. */}
          <button type="submit" hidden />
        </Form>
      )}
      <div className="-ml-1.5 flex flex-wrap *:h-6 *:px-1.5">
        {isMacro(snippet) ? (
          <Button variant="link" size="sm" disabled={!isConnected} onClick={acts('run')}>
            {t('macro:run')}
          </Button>
        ) : (
          <>
            {isCommand(snippet) && (
              <Button variant="link" size="sm" disabled={!isConnected} onClick={acts('run')}>
                {t('snippets.run')}
              </Button>
            )}
            <Button variant="text" size="sm" disabled={!isConnected} onClick={acts('paste')}>
              {t('snippets.paste')}
            </Button>
            {isCommand(snippet) && (
              <Button variant="text" size="sm" onClick={acts('runInAll')}>
                {t('snippets.runAll')}
              </Button>
            )}
          </>
        )}
      </div>
      {/* Beside the others, it would take a second line in some languages. */}
      <Button
        size="sm"
        aria-label={t('snippets.editNamed', { name })}
        className="absolute top-1.5 right-1.5 h-6 px-1.5 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100"
        onClick={edit}
      >
        {t('snippets.edit')}
      </Button>
    </div>
  )
}

/**
 * The commands of the pane's host, newest first; without a saved host, those that the person has run on any host.
 * Otherwise, a teammate could put a command into the person's own shell.
 */
function HistorySection({ pane }: { pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  const isConnected = useIsConnected(pane?.paneId)
  const hostId = pane ? hostIdOf(pane) : null
  const isOwn = useIsOwn()
  const isKept = useSetting('autocomplete')
  const { data = [], isPending } = useQuery({
    queryKey: ['entities', 'command_history', 'side', hostId],
    queryFn: async () =>
      (await invoke('history.list', { kind: 'command', hostId }))
        .filter((record) => record.type === 'command_history')
        // A time in the future would keep a command at the top.
        .filter(({ executedAt }) => executedAt <= Date.now()),
  })
  // A command that is run from here keeps its place: a second click would run the one that took it.
  const [times] = useState(() => new Map<string, number>())
  const records = useMemo(() => {
    for (const { id, executedAt } of data) if (!times.has(id)) times.set(id, executedAt)
    const shown = hostId ? data : data.filter(isOwn)
    return shown.toSorted((a, b) => times.get(b.id)! - times.get(a.id)!)
  }, [data, hostId, isOwn, times])
  function insert(command: string, run: boolean): void {
    const target = pane && targetAt(pane.paneId)
    const texts = target?.paneIds.map(() => command) ?? []
    if (target) insertScripts(target, texts, run).catch(notifyError)
  }

  return (
    <VirtualList
      items={records}
      estimateSize={COMMAND_ROW_HEIGHT}
      className="px-1.5"
      empty={!isPending && <p className="px-1.5 text-muted">{t(isKept ? 'history.empty' : 'history.off')}</p>}
      renderItem={({ command, hostId: ranOn }) => (
        <div role="group" aria-label={command} className="rounded-lg px-1.5 pb-1 hover:bg-hover">
          {/* Never cut, because "Run" runs all of it. */}
          <p onDoubleClick={() => insert(command, true)} className="pt-2 pb-1 font-mono text-sm wrap-anywhere">
            <CodeText>{command}</CodeText>
          </p>
          <div className="-ml-1.5 flex *:h-6 *:px-1.5 *:text-muted">
            <Button variant="text" size="sm" disabled={!isConnected} onClick={once(() => insert(command, false))}>
              {t('snippets.paste')}
            </Button>
            <Button variant="text" size="sm" disabled={!isConnected} onClick={once(() => insert(command, true))}>
              {t('snippets.run')}
            </Button>
            <Button variant="text" size="sm" onClick={() => openDialog({ kind: 'saveSnippet', script: command })}>
              {t('history.saveAsSnippet')}
            </Button>
            <Button
              variant="text"
              size="sm"
              onClick={once(() => invoke('history.removeCommand', { hostId: ranOn, command }).catch(notifyError))}
            >
              {t('history.remove')}
            </Button>
          </div>
        </div>
      )}
    />
  )
}

/** Ignores the second click of a double click, which would run a command twice. */
const once =
  (act: () => unknown) =>
  ({ detail }: MouseEvent): void => {
    if (detail <= 1) act()
  }

function ThemesSection({ tab, pane }: { tab: Tab; pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  return pane ? <SessionThemes tab={tab} pane={pane} /> : <p className="px-3 text-muted">{t('themes.noSession')}</p>
}

/** Hovering over a theme previews it in the pane; a click keeps it for this session. */
function SessionThemes({ tab, pane: { paneId, title } }: { tab: Tab; pane: TerminalPane }) {
  const { t } = useTranslation('terminal')
  const { customThemes, terminalThemeId } = useSettings(({ settings }) => settings)
  const own = useSessionAppearance(paneId).themeId ?? null
  const hostThemeId = useHostTheme(paneId)
  const fallback = themeById(hostThemeId ?? terminalThemeId, customThemes, useAppScheme())
  const place = placeOf(t, tab.layout, paneId)

  useEffect(() => {
    const endPreview = () => previewSessionTheme(paneId)
    addEventListener('blur', endPreview)
    return () => {
      removeEventListener('blur', endPreview)
      endPreview()
    }
  }, [paneId])

  function rowOf(themeId: string | null) {
    const preview = () => previewSessionTheme(paneId, themeId)
    const endPreview = () => previewSessionTheme(paneId)
    return {
      selected: themeId === own,
      selectedLabel: t('themes.selected'),
      hoverHint: t('themes.preview'),
      onPointerEnter: preview,
      onFocus: preview,
      onPointerLeave: endPreview,
      onBlur: endPreview,
      onKeyDown: ({ key }: KeyboardEvent) => key === 'Escape' && endPreview(),
      onClick: () => commitSessionTheme(paneId, themeId, 'themes panel'),
    }
  }

  function applyToAll(): void {
    for (const other of tabOps.terminalPanesOf(tab.id))
      if (other.paneId !== paneId) commitSessionTheme(other.paneId, own, 'themes panel, all panes')
  }

  return (
    <div className="relative flex h-full flex-col gap-0.5 overflow-y-auto px-1.5 pb-2">
      <div className="flex flex-col items-start gap-1.5 px-2 pb-2">
        <h2 className={`${sectionTitleClass} wrap-anywhere`}>
          {place ? t('themes.titleFor', { title, place }) : t('themes.title')}
        </h2>
        <p className="text-sm text-muted">{t('themes.hint')}</p>
        {place && (
          <Button size="sm" className="mt-1" onClick={applyToAll}>
            {t('themes.applyAll')}
          </Button>
        )}
      </div>
      <PickRow {...rowOf(null)}>
        {t('themes.useDefault')}
        <span className="text-sm font-normal text-muted">
          {t(hostThemeId ? 'themes.defaultHost' : 'themes.defaultApp', { name: fallback.name })}
        </span>
      </PickRow>
      {themeChoices(customThemes).map(({ id, name, theme }) => (
        <PickRow key={id} {...rowOf(id)}>
          <span className="truncate pr-14">{name}</span>
          <ThemeSample theme={theme} name={name} />
        </PickRow>
      ))}
    </div>
  )
}
