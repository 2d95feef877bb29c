/*
 * Shows one tmux session as a list item, with its windows nested in it and their panes nested in
 * those. The entries keep no state and send no requests: each button calls one of the callbacks in
 * `on`, which is handed down unchanged from session to window to pane. Splitting a pane asks for
 * the change directly, while renaming and ending first ask the owner to open a dialog.
 */
import { useTranslation } from 'react-i18next'
import type { TmuxChange, TmuxListing, TmuxPane, TmuxWindow } from '#contract/ipc/views/tmux'
import { isTmuxSessionName } from '#core-model/hosts/tmux'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { codeClass } from '../../../kit/styles.ts'
import { agoText } from '../browser/usage.ts'
import type { Naming } from './NameDialog.tsx'

/** The session, window or pane to end, and its name in the confirmation. */
export interface Ending {
  op: 'kill-session' | 'kill-window' | 'kill-pane'
  id: string
  /**
   * Only for display; the target is identified by `id`. For a pane this is the translated label,
   * not a name from tmux.
   */
  what: string
}

/**
 * Attaching goes by session name, whereas the other operations identify an existing session,
 * window or pane by its id.
 */
export interface TmuxActions {
  attach: (sessionName: string) => void
  change: (change: TmuxChange) => void
  askForName: (naming: Naming) => void
  askToEnd: (ending: Ending) => void
}

/**
 * Since attaching needs the name, its button is disabled for names that `isTmuxSessionName`
 * rejects. Renaming and ending use the id and stay available, so such a session can be given a
 * name that works.
 */
export function SessionEntry({
  session,
  now,
  on,
}: {
  session: TmuxListing['sessions'][number]
  /**
   * The time that the last activity is compared with. The entry has no timer, so the text ages
   * only when the caller passes a later time.
   */
  now: number
  on: TmuxActions
}) {
  const { t } = useTranslation('hosts')
  const { id, name, attached, preview, windowList } = session
  const facts = [
    t('tmux.windows', { count: session.windows }),
    attached > 0 ? t('tmux.attachedCount', { count: attached }) : t('tmux.detached'),
    t('tmux.activity', { ago: agoText(session.activity, now, 'tmux') }),
  ]
  return (
    <li aria-label={name} className="flex flex-col gap-2 rounded-lg border p-3">
      <div className="flex items-center gap-1">
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-semibold">{name}</h3>
          <p className="text-sm text-muted">{facts.join(' · ')}</p>
        </div>
        <Action variant="primary" disabled={!isTmuxSessionName(name)} onClick={() => on.attach(name)}>
          {t('tmux.attach')}
        </Action>
        <Action onClick={() => on.askForName({ op: 'rename-session', id, current: name })}>{t('tmux.rename')}</Action>
        <Action className="text-danger" onClick={() => on.askToEnd({ op: 'kill-session', id, what: name })}>
          {t('tmux.kill')}
        </Action>
      </div>
      {preview.length > 0 && <pre className={codeClass}>{preview.join('\n')}</pre>}
      {windowList.length > 0 && (
        <ul aria-label={t('tmux.windowsOf', { name })} className="text-sm">
          {windowList.map((window) => (
            <WindowEntry key={window.id} window={window} on={on} />
          ))}
        </ul>
      )}
    </li>
  )
}

/**
 * The index is only shown. The id is what the operations and the React key use.
 */
function WindowEntry({ window: { id, index, name, active, panes }, on }: { window: TmuxWindow; on: TmuxActions }) {
  const { t } = useTranslation('hosts')
  return (
    <li>
      <div className="flex items-center">
        <span className="flex-1 truncate font-medium">
          {t('tmux.window', { index, name })}
          {active && <span className="font-normal text-muted"> · {t('tmux.active')}</span>}
        </span>
        <Action onClick={() => on.askForName({ op: 'rename-window', id, current: name })}>{t('tmux.rename')}</Action>
        <Action onClick={() => on.askToEnd({ op: 'kill-window', id, what: name })}>{t('tmux.close')}</Action>
      </div>
      <ul className="ml-1 border-l pl-3">
        {panes.map((pane) => (
          <PaneEntry key={pane.id} pane={pane} on={on} />
        ))}
      </ul>
    </li>
  )
}

/**
 * Renaming starts with an empty text here, unlike for sessions and windows, even if the pane has a
 * title.
 */
function PaneEntry({ pane: { id, index, command, title }, on }: { pane: TmuxPane; on: TmuxActions }) {
  const { t } = useTranslation('hosts')
  // Also part of the split buttons' accessible labels, which would otherwise be the same for all
  // panes.
  const pane = t('tmux.pane', { index, command })
  return (
    <li className="flex items-center">
      <span className="flex-1 truncate text-muted">{title ? `${pane} — ${title}` : pane}</span>
      <Action
        aria-label={t('tmux.splitSideLabel', { pane })}
        onClick={() => on.change({ op: 'split-pane', id, direction: 'horizontal' })}
      >
        {t('tmux.splitSide')}
      </Action>
      <Action
        aria-label={t('tmux.splitStackLabel', { pane })}
        onClick={() => on.change({ op: 'split-pane', id, direction: 'vertical' })}
      >
        {t('tmux.splitStack')}
      </Action>
      <Action onClick={() => on.askForName({ op: 'rename-pane', id, current: '' })}>{t('tmux.rename')}</Action>
      <Action onClick={() => on.askToEnd({ op: 'kill-pane', id, what: pane })}>{t('tmux.close')}</Action>
    </li>
  )
}

/**
 * The props are spread last, so a caller can override the defaults, as the attach button does with
 * `variant="primary"`.
 */
function Action(props: ButtonProps) {
  return <Button variant="text" size="sm" {...props} />
}
