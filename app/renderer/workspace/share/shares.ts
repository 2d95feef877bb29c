/*
 * Keeps what this window knows about shared terminals in one store, and changes it after calls to
 * the main process. Starting or joining a share first gets an id from the main process, then
 * `take` stores a provisional record and replaces it with the listed state. Later states go
 * through `updateShare`, which accepts only ids already in the store, so a share has to be taken
 * before news of it counts. `forget` is the counterpart and clears an id from all four fields at
 * once.
 */
import { create } from 'zustand'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { EventPayload } from '#contract/ipc/messages'
import type { ShareStateView } from '#contract/ipc/views/share'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { without } from '../../state/without.ts'
import { openOnce } from '../dialogs.ts'
import { sessionIdOf } from '../panes.ts'
import { tabOps } from '../tab-ops.ts'
import { tabs } from '../tabs.ts'

const logger = createLogger('share')

export type ControlRequest = EventPayload<'share.controlRequest'>

interface Shares {
  /**
   * The shares that this window has started or joined, by id. A joined one stays after its end, so that its pane can
   * show that.
   */
  shares: Readonly<Record<string, ShareStateView>>
  /** The invite links of hosted shares, by share id. */
  invites: Readonly<Record<string, string>>
  /** Guests who ask for control, newest last. */
  requests: readonly ControlRequest[]
  /** Joined shares whose host has not yet answered a request for control. */
  asked: ReadonlySet<string>
}

export const useShares = create<Shares>(() => ({ shares: {}, invites: {}, requests: [], asked: new Set() }))

export const openJoinShare = (): void => openOnce({ kind: 'joinShare' })

export function openShareDialog(paneId: string): void {
  const sessionId = sessionIdOf(tabs.getPane(paneId))
  // Without a session there is nothing to share, so no dialog opens.
  if (sessionId) openOnce({ kind: 'share', paneId, sessionId })
}

export const hostedShareOf = ({ shares }: Shares, sessionId: string | null): ShareStateView | undefined =>
  Object.values(shares).find((share) => share.role === 'host' && share.sessionId === sessionId)

export async function startShare(request: InvokeInput<'share.start'>): Promise<void> {
  const { shareId, inviteUrl } = await invoke('share.start', request)
  // The link is stored before the share, so a component that finds the share through
  // `hostedShareOf` can already read its invite.
  useShares.setState(({ invites }) => ({ invites: { ...invites, [shareId]: inviteUrl } }))
  const { sessionId } = request
  await take({ shareId, role: 'host', sessionId, participants: [], controller: '', hasControl: true, ended: false })
}

/** Returns the id of the pane that shows it. */
export async function joinShare(link: string): Promise<string> {
  const { shareId, paneId } = await invoke('share.join', { inviteUrl: link.trim() })
  // Waits for the first state before the pane opens. If the share has ended by then, the pane
  // still opens and finds a record with `ended` set.
  await take({ shareId, role: 'guest', paneId, participants: [], controller: '', hasControl: false, ended: false })
  return tabOps.openShareGuest(shareId, paneId, i18n.t('terminal:share.guestTitle'))
}

/** Removes the share from this window, whatever the main process answers. */
export async function stopShare(shareId: string): Promise<void> {
  // Compared with `false` because an unknown id gives `undefined`. Neither an unknown nor an ended
  // share is stopped again; both are only forgotten.
  const isLive = useShares.getState().shares[shareId]?.ended === false
  if (isLive)
    await invoke('share.stop', { shareId }).catch((error: unknown) => {
      logger.info('share.stop failed', { error: messageOf(error) })
    })
  forget(shareId)
}

export async function grantControl(shareId: string, userId: string): Promise<void> {
  // The request disappears before the main process answers, and a failed grant does not bring it
  // back.
  dismissRequest({ shareId, userId })
  await invoke('share.grantControl', { shareId, userId })
}

export async function requestControl(shareId: string): Promise<void> {
  await invoke('share.requestControl', { shareId })
  // Reached only if the call succeeds; after a failure the share is not marked as asked. The set
  // is copied, since subscribers notice a change by its new identity.
  useShares.setState(({ asked }) => ({ asked: new Set(asked).add(shareId) }))
}

export function dismissRequest(request: Pick<ControlRequest, 'shareId' | 'userId'>): void {
  useShares.setState(({ requests }) => ({ requests: requests.filter((other) => !isSameRequest(other, request)) }))
}

export function addRequest(request: ControlRequest): void {
  // Also returns for an unknown share, whose role is `undefined`.
  if (useShares.getState().shares[request.shareId]?.role !== 'host') return
  // Someone who asks again moves to the end instead of appearing twice: with requests from A and
  // B, a second one from A leaves B, A.
  dismissRequest(request)
  useShares.setState(({ requests }) => ({ requests: [...requests, request] }))
}

/** Ignores the shares of other windows. */
export function updateShare(share: ShareStateView): void {
  const { shares, requests, asked } = useShares.getState()
  const { shareId, role, ended, expired, hasControl, participants } = share
  const before = shares[shareId]
  if (!before) return
  // Only a hosted share is dropped at its end. An ended guest share continues below and is stored
  // with `ended` set.
  if (role === 'host' && ended) {
    forget(shareId)
    return void toast({ title: i18n.t(expired ? 'terminal:share.endedHostExpired' : 'terminal:share.endedHost') })
  }
  const isThere = ({ userId }: ControlRequest) => participants.some((person) => person.userId === userId)
  // Requests of people who have left a hosted share are removed: if u1 and u2 asked and only u1 is
  // still a participant, u1's request stays. Requests for other shares are untouched. A change of
  // `hasControl` in either direction settles the guest's question, while an update that leaves it
  // as it was keeps the share in `asked`.
  useShares.setState({
    shares: { ...shares, [shareId]: share },
    requests: role === 'host' ? requests.filter((one) => one.shareId !== shareId || isThere(one)) : requests,
    asked: hasControl === before.hasControl ? asked : asked.difference(new Set([shareId])),
  })
}

/** Events about the share before the first answer were ignored, so its state is fetched again. */
async function take(share: ShareStateView): Promise<void> {
  const { shareId } = share
  // Has to come before the list is fetched, because `updateShare` ignores ids that are not stored,
  // both for events during the wait and for the answer itself.
  useShares.setState(({ shares }) => ({ shares: { ...shares, [shareId]: share } }))
  // A share missing from the list has already ended: a hosted one is then forgotten with a toast,
  // a joined one kept as ended. A failed fetch is only logged, so starting or joining still
  // succeeds with the provisional record.
  try {
    const listed = (await invoke('share.list')).find((one) => one.shareId === shareId)
    updateShare(listed ?? { ...share, ended: true, hasControl: false })
  } catch (error) {
    // The next event brings the newest state.
    logger.info('share.list failed', { error: messageOf(error) })
  }
}

function forget(shareId: string): void {
  useShares.setState(({ shares, invites, requests, asked }) => ({
    shares: without(shares, shareId),
    invites: without(invites, shareId),
    requests: requests.filter((request) => request.shareId !== shareId),
    asked: asked.difference(new Set([shareId])),
  }))
}

/**
 * Both ids are needed, as one person may ask for control in several shares.
 */
const isSameRequest = (a: Pick<ControlRequest, 'shareId' | 'userId'>, b: typeof a): boolean =>
  a.shareId === b.shareId && a.userId === b.userId
