/*
 * Sends a search text to the host's tmux and lists the matching lines. A hit carries only a pane
 * id, so the listing that the parent already holds is used to tell which session, window and pane
 * it came from. Where that succeeds and the session name permits it, the hit offers to attach to
 * its session through `onAttach`.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { TmuxListing, TmuxPlace } from '#contract/ipc/views/tmux'
import { isTmuxSessionName } from '#core-model/hosts/tmux'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt } from '../../../kit/layers/toast.ts'

interface PaneSearchProps {
  place: TmuxPlace
  sessions: TmuxListing['sessions']
  onAttach: (sessionName: string) => void
}

/** Searches the contents of all panes on the host. */
export function PaneSearch({ place, sessions, onAttach }: PaneSearchProps) {
  const { t } = useTranslation('hosts')
  const [text, setText] = useState('')
  // Undefined until a search has been answered. An empty array is different: it shows that nothing
  // was found.
  const [hits, setHits] = useState<InvokeAnswer<'tmux.search'>>()
  const query = text.trim()
  // The hits are replaced only when an answer arrives, so the earlier ones stay visible while a
  // new search runs.
  const search = useSubmit(query !== '', () =>
    attempt(async () => setHits(await invoke('tmux.search', { place, query }))),
  )
  // Keyed by pane id. Pane 0 of window 1 "logs" in session "web" becomes { session: 'web', window:
  // '1: logs', pane: 0 }, the values that the translated location text is filled with.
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
            // Undefined if the listing lacks the pane, for example because it was opened after the
            // listing was fetched. The bare id is shown then, without a button to attach.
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
