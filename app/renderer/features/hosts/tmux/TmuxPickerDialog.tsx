/*
 * Lets the user manage the tmux sessions of one host: list, search, create, rename, split, end and
 * attach. The listing comes from a single query, and the entries below it report clicks through a
 * shared set of actions. Renaming and ending first put their target into state, which opens a
 * dialog; its answer goes through `change`, which sends the request and then fetches the listing
 * again. Attaching leaves this cycle: it closes the picker and opens a terminal tab. Requests
 * about an existing session, window or pane also carry the id and creation time of its session.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { TmuxChange, TmuxListing, TmuxOrigin, TmuxPane, TmuxPlace, TmuxWindow } from '#contract/ipc/views/tmux'
import { isTmuxSessionName, tmuxNameProblem } from '#core-model/hosts/tmux'
import { invoke } from '../../../bridge.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { OutsideText } from '../../../kit/display/OutsideText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { Spinner } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { hostName } from '../../../state/host-names.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName } from '../../../validation/fields.ts'
import { hostTerminalTitle } from '../../../workspace/panes.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { agoText } from '../browser/usage.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'

/**
 * What is shown depends on the listing: none yet, tmux not installed, installed without sessions,
 * or sessions. An earlier listing stays on screen while it is refreshed, because the loading text
 * needs `!listing`.
 */
export function TmuxPickerDialog({ host, onClose }: HostsDialogProps<'tmux'>) {
  const { t } = useTranslation(['hosts', 'common'])
  // Serves both as the place of the tmux requests and as the target of the terminal tab, so both
  // lead to the same host.
  const place = { hostId: host.id }
  // Undefined means that the dialog is closed. As it is unmounted then, it starts with fresh form
  // state the next time.
  const [naming, askForName] = useState<Naming>()
  const [ending, askToEnd] = useState<Ending>()
  // Fetching may log in, so it happens only on request. The contents of panes are not cached after closing.
  const {
    data: listing,
    dataUpdatedAt,
    error,
    isFetching,
    refetch,
  } = useQuery({
    queryKey: ['tmux.list', host.id],
    // Runs when the picker opens. Because of the static stale time, a listing that has arrived is
    // not fetched again on window focus or reconnect, but only through `refetch`, by the refresh
    // button or after a change.
    queryFn: () => invoke('tmux.list', { place }),
    staleTime: 'static',
    gcTime: 0,
  })

  // The one way by which changes reach tmux, whether they come from the name dialog, the
  // confirmation or directly from a split button.
  function change(wanted: TmuxChange): void {
    // Both dialogs close before the request is answered. For a split neither is open, and clearing
    // them does nothing.
    askForName(undefined)
    askToEnd(undefined)
    // Fetching has to wait for the change to finish, or the listing could still show the state
    // before it.
    void attempt(() => invoke('tmux.change', { place, change: wanted })).then(() => refetch())
  }

  // Also used for a name that no session has yet, when a new session is to be started in a
  // terminal. No `tmux.change` is sent in that case.
  function attach(tmuxSession: string): void {
    onClose()
    const title = hostTerminalTitle(hostName(host), tmuxSession)
    tabs.openSession({ target: place, protocol: 'ssh', title, tmuxSession })
  }

  // The two state setters are passed on as they are, so an entry opens a dialog just by handing
  // over its target.
  const actions: TmuxActions = { attach, change, askForName, askToEnd }
  // Empty also while nothing has been loaded. That is why the text for an empty list checks
  // `listing?.installed` too: otherwise it would show during loading.
  const sessions = listing?.sessions ?? []
  // Ending a session has its own explanation and button label; windows and panes share the other
  // pair.
  const endsSession = ending?.op === 'kill-session'
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('tmux.title', { host: hostName(host) })}
      description={t('tmux.body')}
      footer={
        <>
          <Button busy={isFetching} onClick={() => void refetch()}>
            {t('tmux.refresh')}
          </Button>
          {listing?.installed && <Button onClick={() => askForName({ op: 'new-session' })}>{t('tmux.new')}</Button>}
          <Button variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {isFetching && !listing && (
          <p role="status" className="flex items-center gap-2 text-muted">
            <Spinner />
            {t('tmux.loading')}
          </p>
        )}
        {error && !isFetching && <Notice tone="danger">{t('tmux.failed', { message: error.message })}</Notice>}
        {listing && !listing.installed && <Notice>{t('tmux.absent')}</Notice>}
        {listing?.installed && sessions.length === 0 && <p className="text-muted">{t('tmux.empty')}</p>}
        {sessions.length > 0 && (
          <>
            <PaneSearch place={place} sessions={sessions} onAttach={attach} />
            <ul className="flex flex-col gap-2">
              {sessions.map((session) => (
                <SessionEntry key={session.id} session={session} now={dataUpdatedAt} on={actions} />
              ))}
            </ul>
          </>
        )}
      </div>
      {naming && (
        <NameDialog
          naming={naming}
          sessionNames={sessions.map(({ name }) => name)}
          onName={(name) => {
            // A new session has neither an id nor an origin. Returning here also narrows the type,
            // so that the fields below can be read.
            if (naming.op === 'new-session') return change({ op: naming.op, name })
            // `current` is left out, since it only serves the dialog.
            const { op, id, session } = naming
            change({ op, id, session, name })
          }}
          onAttach={attach}
          onCancel={() => askForName(undefined)}
        />
      )}
      {ending && (
        <ConfirmDialog
          open
          destructive
          title={t('tmux.killTitle', { name: ending.what })}
          description={t(endsSession ? 'tmux.killSessionBody' : 'tmux.killPartBody')}
          confirmLabel={t(endsSession ? 'tmux.kill' : 'tmux.close')}
          onConfirm={() => change({ op: ending.op, id: ending.id, session: ending.session })}
          onCancel={() => askToEnd(undefined)}
        />
      )}
    </Dialog>
  )
}

/** The session, window or pane to end, and its name in the confirmation. */
interface Ending {
  op: 'kill-session' | 'kill-window' | 'kill-pane'
  id: string
  /**
   * The session that the target belongs to or, for `kill-session`, the target itself.
   */
  session: TmuxOrigin
  /**
   * For a pane this is its label with index and command, because panes are not listed by a name.
   */
  what: string
}

/**
 * `change` acts at once and is called by the entries only to split a pane. The two `ask` functions
 * merely open a dialog, so nothing is ended without a confirmation.
 */
interface TmuxActions {
  attach: (sessionName: string) => void
  change: (change: TmuxChange) => void
  askForName: (naming: Naming) => void
  askToEnd: (ending: Ending) => void
}

/**
 * The origin is built once here and handed down, so the windows and panes of a session all send
 * the same one.
 */
function SessionEntry({
  session,
  now,
  on,
}: {
  session: TmuxListing['sessions'][number]
  /**
   * The time at which the listing was fetched, not the current time. "Ago" therefore fits the data
   * shown and does not change until the next refresh.
   */
  now: number
  on: TmuxActions
}) {
  const { t } = useTranslation('hosts')
  const { id, name, created, attached, preview, windowList } = session
  // tmux ids are unique only while its server runs. After a restart the same id can belong to
  // another session, and the creation time tells the two apart.
  const origin: TmuxOrigin = { id, created }
  // `attached` is a number of clients, so 0 is shown as detached and 2 as a count.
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
        <Action onClick={() => on.askForName({ op: 'rename-session', id, session: origin, current: name })}>
          {t('tmux.rename')}
        </Action>
        <Action
          className="text-danger"
          onClick={() => on.askToEnd({ op: 'kill-session', id, session: origin, what: name })}
        >
          {t('tmux.kill')}
        </Action>
      </div>
      {preview.length > 0 && <OutsideText>{preview.join('\n')}</OutsideText>}
      {windowList.length > 0 && (
        <ul aria-label={t('tmux.windowsOf', { name })} className="text-sm">
          {windowList.map((window) => (
            <WindowEntry key={window.id} window={window} session={origin} on={on} />
          ))}
        </ul>
      )}
    </li>
  )
}

/**
 * `id` is the window's own, while `session` says where it belongs. Both go into a request, so they
 * must not be mixed up.
 */
function WindowEntry({ window, session, on }: { window: TmuxWindow; session: TmuxOrigin; on: TmuxActions }) {
  const { t } = useTranslation('hosts')
  const { id, index, name, active, panes } = window
  return (
    <li>
      <div className="flex items-center">
        <span className="flex-1 truncate font-medium">
          {t('tmux.window', { index, name })}
          {active && <span className="font-normal text-muted"> · {t('tmux.active')}</span>}
        </span>
        <Action onClick={() => on.askForName({ op: 'rename-window', id, session, current: name })}>
          {t('tmux.rename')}
        </Action>
        <Action onClick={() => on.askToEnd({ op: 'kill-window', id, session, what: name })}>{t('tmux.close')}</Action>
      </div>
      <ul className="ml-1 border-l pl-3">
        {panes.map((pane) => (
          <PaneEntry key={pane.id} pane={pane} session={session} on={on} />
        ))}
      </ul>
    </li>
  )
}

/**
 * Splitting needs no dialog, because it asks for no name and ends nothing. The new pane appears
 * once the listing has been fetched again.
 */
function PaneEntry(props: { pane: TmuxPane; session: TmuxOrigin; on: TmuxActions }) {
  const { t } = useTranslation('hosts')
  const { session, on } = props
  const { id, index, command, title } = props.pane
  // Used in three places: as the visible text, in the accessible labels of the split buttons, and
  // as the name in the confirmation.
  const pane = t('tmux.pane', { index, command })
  return (
    <li className="flex items-center">
      <span className="flex-1 truncate text-muted">{title ? `${pane} — ${title}` : pane}</span>
      <Action
        aria-label={t('tmux.splitSideLabel', { pane })}
        onClick={() => on.change({ op: 'split-pane', id, session, direction: 'horizontal' })}
      >
        {t('tmux.splitSide')}
      </Action>
      <Action
        aria-label={t('tmux.splitStackLabel', { pane })}
        onClick={() => on.change({ op: 'split-pane', id, session, direction: 'vertical' })}
      >
        {t('tmux.splitStack')}
      </Action>
      <Action onClick={() => on.askForName({ op: 'rename-pane', id, session, current: '' })}>{t('tmux.rename')}</Action>
      <Action onClick={() => on.askToEnd({ op: 'kill-pane', id, session, what: pane })}>{t('tmux.close')}</Action>
    </li>
  )
}

/**
 * Gives the entries' buttons one look. Props given by the caller win, because they are spread
 * after the defaults.
 */
function Action(props: ButtonProps) {
  return <Button variant="text" size="sm" {...props} />
}

interface PaneSearchProps {
  place: TmuxPlace
  sessions: TmuxListing['sessions']
  onAttach: (sessionName: string) => void
}

/** Searches the contents of all panes on the host. */
function PaneSearch({ place, sessions, onAttach }: PaneSearchProps) {
  const { t } = useTranslation('hosts')
  const [text, setText] = useState('')
  // Kept in the component and not in the query cache, so the lines found are gone once the picker
  // is closed.
  const [hits, setHits] = useState<InvokeAnswer<'tmux.search'>>()
  const query = text.trim()
  // The trimmed text is what is sent, and a text of nothing but spaces counts as empty. If the
  // request fails, `setHits` is not reached and the previous hits remain.
  const search = useSubmit(query !== '', () =>
    attempt(async () => setHits(await invoke('tmux.search', { place, query }))),
  )
  // Rebuilt from the current listing on each render. After a session is renamed and the listing
  // refreshed, hits found earlier show its new name without another search.
  const places = new Map(
    sessions.flatMap(({ name, windowList }) =>
      windowList.flatMap((window) =>
        window.panes.map(
          ({ id, index }) => [id, { session: name, window: `${window.index}: ${window.name}`, pane: index }] as const,
        ),
      ),
    ),
  )
  return (
    <>
      <Form onSubmit={search.submit}>
        <Field label={t('tmux.search')} htmlFor="tmux-search" help="tmux.search">
          <div className="flex gap-2">
            <Input
              id="tmux-search"
              placeholder={t('tmux.searchPlaceholder')}
              value={text}
              onChange={({ target }) => setText(target.value)}
            />
            <Button type="submit" busy={search.isBusy} disabled={query === ''}>
              {t('tmux.searchGo')}
            </Button>
          </div>
        </Field>
      </Form>
      {hits && (
        <section aria-label={t('tmux.results')} className="text-sm">
          {hits.length === 0 && <HelpText>{t('tmux.noHits')}</HelpText>}
          {hits.map(({ paneId, line }, at) => {
            // A hit can outlive its pane: once the pane is closed and the listing refreshed, the
            // lookup fails and only the id is left to show.
            const where = places.get(paneId)
            return (
              <div key={at} className="flex min-h-control-sm items-center gap-3">
                <span className="max-w-1/2 shrink-0 truncate text-muted">
                  {where ? t('tmux.where', where) : paneId}
                </span>
                <code className="flex-1 truncate select-text">{line}</code>
                {where && isTmuxSessionName(where.session) && (
                  <Button variant="link" size="sm" onClick={() => onAttach(where.session)}>
                    {t('tmux.attach')}
                  </Button>
                )}
              </div>
            )
          })}
        </section>
      )}
    </>
  )
}

/**
 * Renaming a session carries its id twice, as `id` and within `session`. This lets all three
 * renames be passed on in the same way.
 */
type Naming =
  | { op: 'new-session' }
  | { op: 'rename-session' | 'rename-window' | 'rename-pane'; id: string; session: TmuxOrigin; current: string }

interface NameDialogProps {
  naming: Naming
  sessionNames: readonly string[]
  onName: (name: string) => void
  /** Used instead of `onName`: a terminal that attaches to a missing session creates it. */
  onAttach: (name: string) => void
  onCancel: () => void
}

/**
 * Typed as constants, so that the lookup yields exactly 'session', 'window' or 'pane' and not just
 * a string.
 */
const NAME_KIND = {
  'new-session': 'session',
  'rename-session': 'session',
  'rename-window': 'window',
  'rename-pane': 'pane',
} as const

/**
 * The form state keeps the text as typed, with any surrounding spaces. Checking, submitting and
 * attaching each use the trimmed text, so " web " is checked and sent as "web".
 */
function NameDialog({ naming, sessionNames, onName, onAttach, onCancel }: NameDialogProps) {
  const { t } = useTranslation('hosts')
  const isNew = naming.op === 'new-session'
  // Empty for a new session, so no listed name is exempt from the check for duplicates.
  const current = isNew ? '' : naming.current
  const form = useForm({
    values: { name: current },
    validate: ({ name }) => ({ name: problemOf(name.trim()) }),
    submit: ({ name }) => onName(name.trim()),
  })
  // Attaching bypasses the form's submit and passes this name on directly, so the button relies on
  // `isAttachable` alone.
  const name = form.values.name.trim()
  // Both conditions are needed: the form's error also covers names that are taken, which the check
  // of the format cannot know. If only the second fails, the session can still be created, and the
  // hint explains why attaching is not offered.
  const isAttachable = !form.errors.name && isTmuxSessionName(name)

  // Hoisted, so `validate` above can call it. It takes the typed name as a parameter because
  // `name` is not set until `useForm` has returned.
  function problemOf(typed: string): string | undefined {
    // Handled first, with the message of the general name check instead of one about tmux. The
    // field below takes the error for an empty name from `form.check`, and not from `form.errors`
    // as for other names.
    if (typed === '') return errorText(validateName(typed))
    const kind = NAME_KIND[naming.op]
    const problem = tmuxNameProblem(typed, kind)
    if (problem) return t(`tmux.nameProblem_${problem}`)
    // With sessions "web" and "db", renaming "web" to "db" is refused, but leaving it as "web" is
    // not. For a new session both are refused. Windows and panes may share names.
    return kind === 'session' && typed !== current && sessionNames.includes(typed) ? t('tmux.nameExists') : undefined
  }

  return (
    <FormDialog
      open
      onOpenChange={onCancel}
      title={t(isNew ? 'tmux.newTitle' : 'tmux.renameTitle')}
      submitLabel={t(isNew ? 'tmux.create' : 'tmux.rename')}
      footerStart={
        isNew && (
          <Button disabled={!isAttachable} onClick={() => onAttach(name)}>
            {t('tmux.startAttach')}
          </Button>
        )
      }
      {...form.dialog}
    >
      <TextField
        label={t('tmux.nameLabel')}
        help="tmux.name"
        autoFocus
        spellCheck={false}
        hint={isNew && !form.errors.name && !isAttachable && t('tmux.attachNeedsSafeName')}
        {...form.field('name')}
        // Shown while typing, because it also tells why the name cannot be attached to.
        error={name === '' ? form.check('name').error : form.errors.name}
      />
    </FormDialog>
  )
}
