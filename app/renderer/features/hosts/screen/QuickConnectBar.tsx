import {
  type FocusEvent,
  type KeyboardEvent,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { type ConnectInputError, type ConnectLink, parseConnectInput } from '#core-model/connect/connect-input'
import type { QuickTarget } from '#core-model/connect/session-request'
import type { Host } from '#core-model/hosts/hosts'
import { isComposing } from '../../../commands/accelerators.ts'
import { linkPort, linkTargetLabel } from '../../../format/ssh-text.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { pasteAsLine } from '../../../kit/controls/paste-line.ts'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { PlugIcon } from '../../../kit/icons.tsx'
import { reportError } from '../../../kit/layers/toast.ts'
import { isOnTitle } from '../../../kit/screens/screen-focus.ts'
import { becomeHost } from '../../../workspace/become-host.ts'
import { openDialog } from '../../../workspace/dialogs.ts'
import { notifyError } from '../../../workspace/notices.ts'
import { noteUnsupported, openConnectLink } from '../../../workspace/open-link.ts'
import { sessionIdOf } from '../../../workspace/panes.ts'
import { tabs } from '../../../workspace/tabs.ts'

export interface QuickConnectHandle {
  focus: () => void
}

interface QuickConnectBarProps {
  ref: Ref<QuickConnectHandle>
  /** Whether there is nothing else to begin with. The field then takes the focus from the screen's title. */
  isFirstStep: boolean
  onSaveAsHost: (link: ConnectLink, onSaved: (host: Host) => void) => void
}

/** If the header has no room for the field, a button opens it in a panel. */
const PANEL_CLASS =
  '@max-2xl/main:absolute @max-2xl/main:top-full @max-2xl/main:right-0 @max-2xl/main:z-10 @max-2xl/main:mt-1 @max-2xl/main:rounded-lg @max-2xl/main:border @max-2xl/main:bg-raised @max-2xl/main:p-2 @max-2xl/main:shadow-floating'

/** Connects to a machine that is not saved: an address, a link or a whole ssh command. */
export function QuickConnectBar({ ref, isFirstStep, onSaveAsHost }: QuickConnectBarProps) {
  const { t } = useTranslation('hosts')
  const errorId = useId()
  const input = useRef<HTMLInputElement>(null)
  const toggle = useRef<HTMLButtonElement>(null)
  const [text, setText] = useState('')
  const [problem, setProblem] = useState<ConnectInputError>()
  const [isOpen, setOpen] = useState(false)
  const last = useLastQuickConnect((store) => store.last)

  function focus(): void {
    flushSync(() => setOpen(true))
    input.current?.focus()
  }
  useImperativeHandle(ref, () => ({ focus }))
  useEffect(() => {
    if (isFirstStep && isOnTitle(document.activeElement!)) input.current?.focus()
  }, [isFirstStep])

  function saveAsHost({ link, quick, paneId }: QuickConnection): void {
    // The editor cannot take a key from a file.
    if (quick.keyFiles) {
      useLastQuickConnect.setState({ last: undefined })
      return openDialog({ kind: 'saveHost', paneId, target: quick })
    }
    onSaveAsHost(link, (host) => {
      useLastQuickConnect.setState({ last: undefined })
      becomeHost(quick, host).catch(reportError)
    })
  }

  function connect(): void {
    const read = parseConnectInput(text)
    useLastQuickConnect.setState({ text })
    if (read.ok) void quickConnect(read.link)
    else setProblem(read.error)
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter') connect()
    // As in a shell, a long command with a mistake need not be typed again.
    if (event.key === 'ArrowUp' && text === '') setText(useLastQuickConnect.getState().text ?? '')
    if (event.key !== 'Escape') return
    close()
    toggle.current?.focus()
  }

  function close(): void {
    setOpen(false)
    setProblem(undefined)
  }
  const closeOnLeaving = ({ currentTarget, relatedTarget }: FocusEvent) =>
    currentTarget.contains(relatedTarget) || close()

  return (
    <div tabIndex={-1} className="relative outline-none" onBlur={closeOnLeaving}>
      <Button ref={toggle} aria-expanded={isOpen} className="@2xl/main:hidden" onClick={isOpen ? close : focus}>
        <PlugIcon className="text-muted" />
        {t('toolbar.quickConnect')}
      </Button>
      <div {...helpScope} className={cn('flex items-center gap-2', PANEL_CLASS, !isOpen && '@max-2xl/main:hidden')}>
        <InfoTip help="quickConnect.target" label={t('quickConnect.label')} />
        <div
          data-starting={(isFirstStep && text === '') || undefined}
          className="relative flex w-56 items-center gap-2 @4xl/main:w-96"
        >
          <PlugIcon className="pointer-events-none absolute left-2.5 size-3.5 text-subtle" />
          <Input
            ref={input}
            aria-label={t('quickConnect.label')}
            aria-describedby={problem && errorId}
            placeholder={t('quickConnect.placeholder')}
            spellCheck={false}
            invalid={problem !== undefined}
            className="min-w-0 flex-1 pl-8 font-mono text-sm"
            value={text}
            onChange={({ target }) => {
              setText(target.value)
              setProblem(undefined)
            }}
            onKeyDown={onKeyDown}
            onPaste={pasteAsLine}
          />
          {problem && (
            <ErrorText
              small
              id={errorId}
              className="absolute top-full z-10 mt-1 w-72 rounded-md border bg-raised px-2.5 py-2 shadow-floating"
            >
              {t(`quickConnect.errors.${problem}`)}
            </ErrorText>
          )}
          {/* Disabled beside the button of the selected host, it would seem to say that this host cannot be reached. */}
          {text.trim() !== '' && <Button onClick={connect}>{t('quickConnect.connect')}</Button>}
        </div>
        {last && (
          <Button variant="link" size="sm" onClick={() => saveAsHost(last)}>
            {t('quickConnect.saveAsHost')}
          </Button>
        )}
      </div>
    </div>
  )
}

interface QuickConnection {
  /** Names the machine that was reached, whatever name was typed. */
  link: ConnectLink
  quick: QuickTarget
  paneId: string
}

/** Kept outside the bar, which unmounts when a terminal opens. */
const useLastQuickConnect = create<{ last?: QuickConnection; text?: string }>(() => ({}))

/** If the host cannot be reached, the terminal shows that. The host can be saved all the same. */
async function quickConnect(typed: ConnectLink): Promise<void> {
  useLastQuickConnect.setState({ last: undefined })
  noteUnsupported(typed)
  const result = await openConnectLink(typed, (target, paneId) => {
    // The others are saved already, or have a way that only the ssh config knows.
    if (!('quick' in target) || target.quick.viaProxy || target.quick.jump?.[0]?.viaProxy) return
    const { username, address, port, jump = [] } = target.quick
    const isUsualPort = port === linkPort({ ...typed, port: null })
    const link = { ...typed, username: username || null, address, port: isUsualPort ? typed.port : port, jump }
    useLastQuickConnect.setState({ last: { link, quick: target.quick, paneId } })
  })
  if (result.ok || !result.message || sessionIdOf(tabs.getPane(result.paneId))) return
  useLastQuickConnect.setState({ last: undefined })
  notifyError(result.message, i18n.t('hosts:quickConnect.failedTitle', { target: linkTargetLabel(typed) }))
}
