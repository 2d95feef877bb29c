/*
 * Holds the live shares of a profile in one map and joins three sides: the host or guest sessions
 * that work over the relay, the profile's events such as locking, and the pages that are told of
 * changes. Starting or joining builds a session whose callbacks carry the share id, lists it, and
 * only then awaits its start. Changes and ends look the id up again, so one that comes after
 * removal has no effect. A share leaves the map when its start fails or when it finishes, which
 * emits a last view with `ended` set.
 */
import { errorWithText } from '#core-model/error-text'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { ShareStateView } from '#contract/ipc/views/share'
import { internalError, isVelmarchError } from '#core-model/errors'
import { SHARE_INVITE_DEFAULT, shareInviteEndAt } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { NewestOutput } from '#core-model/terminal/newest-output'
import type { RelayPort } from '#services/account/sync-ports'
import { ShareGuestSession } from '#sessions/share/guest'
import { ShareHostSession } from '#sessions/share/host'
import type { ShareEnd } from '#sessions/share/relay-link'
import type { ProfileContext } from '../context/context.ts'
import type { DesktopNotifications } from '../notifications/notifications.ts'
import { sharePolicy } from './policy.ts'

const logger = createLogger('share')

interface HostedShare {
  role: 'host'
  /**
   * Not readonly: `#followMoves` rewrites it when records get new ids, and later policy lookups
   * read it from here.
   */
  hostId: string | null
  session: ShareHostSession
  view(): ShareStateView
}
interface JoinedShare {
  role: 'guest'
  session: ShareGuestSession
  view(): ShareStateView
  /** The page that shows it. */
  pageId: number
  /** Output that it has missed while locked. */
  missed: NewestOutput
}
type Share = HostedShare | JoinedShare

/** Terminal sessions that are shared from here, and joined sessions of others. */
export class Shares {
  readonly #context: ProfileContext
  readonly #notifications: DesktopNotifications
  readonly #shares = new Map<string, Share>()

  constructor(context: ProfileContext, notifications: DesktopNotifications) {
    this.#context = context
    this.#notifications = notifications
    context.on('locked', () => this.#tellGuests(true))
    context.on('unlocked', () => {
      // Guests are told first. The missed output then goes through `#show`, which asks
      // `isLocked()` again and would put it back into `missed` if the profile were still locked.
      this.#tellGuests(false)
      this.#showMissed()
    })
    // No other window can close its pane.
    context.on('pageLost', (pageId) => this.#stopWhere((share) => share.role === 'guest' && share.pageId === pageId))
    // Their sessions ended without an event.
    context.on('sessionsDropped', () => this.#stopWhere(({ role }) => role === 'host'))
    context.on('accountEnded', () => this.#stopWhere(() => true))
    context.on('policiesChanged', () => this.#followPolicies())
    context.on('entitiesChanged', ({ moved }) => moved && this.#followMoves(moved))
    context.onClose('services', () => this.#stopWhere(() => true))
  }

  async start({ sessionId, expiresAt, readOnly = true }: InvokeInput<'share.start'>) {
    const sessions = await this.#context.sessions()
    const { hostId } = sessions.session(sessionId)
    const policy = await sharePolicy(this.#context.app, hostId)
    const { relay, userId, serverUrl } = await this.#account()
    const shareId = newId()
    // An expiry that is left out is counted from now. The same value goes to the session and into
    // every view, so both name one end.
    const endsAt = expiresAt ?? shareInviteEndAt(SHARE_INVITE_DEFAULT, Date.now())
    const session = new ShareHostSession({
      // It may have been closed meanwhile.
      session: sessions.session(sessionId),
      user: { userId, serverUrl },
      crypto: this.#crypto,
      relay,
      policy,
      expiresAt: endsAt,
      readOnly,
      events: {
        onChange: () => this.#notify(shareId),
        // Reads `session` when the request comes, which works only after the constructor has
        // returned and the constant is set.
        onControlRequest: (from) => this.#notifyOfControlRequest(shareId, session, from),
        onEnded: (end) => this.#finish(shareId, end),
      },
    })
    // A function, not a snapshot: each call reads the session's current participants and control.
    // `ended` can be false here because `#finish` overrides it in the last view.
    const view = (): ShareStateView => ({
      shareId,
      role: 'host',
      sessionId,
      participants: session.participants,
      waiting: session.waiting,
      controller: session.controller,
      hasControl: session.hasControl,
      ended: false,
      expiresAt: endsAt,
      readOnly: session.isReadOnly,
      size: session.guestSize,
    })
    const inviteUrl = await this.#whileListed(shareId, { role: 'host', hostId, session, view }, () => session.start())
    logger.info('share started', { shareId, sessionId })
    this.#notify(shareId)
    return { shareId, inviteUrl }
  }

  async join(inviteUrl: string, pageId: number) {
    const { relay, userId } = await this.#account()
    const shareId = newId()
    const paneId = `share-${shareId}`
    const missed = new NewestOutput()
    // Only the construction, which gets the link, has its errors replaced. What `session.join()`
    // throws later reaches the caller unchanged.
    const session = readingInvite(
      () =>
        new ShareGuestSession({
          inviteUrl,
          userId,
          crypto: this.#crypto,
          relay,
          events: {
            // `missed` is the same buffer that the map entry holds, so what is stored here while
            // locked is found by `#showMissed`.
            onOutput: (bytes) => this.#show(shareId, pageId, missed, bytes),
            onChange: () => this.#notify(shareId),
            onEnded: (end) => this.#finish(shareId, end),
          },
        }),
    )
    const view = (): ShareStateView => ({
      shareId,
      role: 'guest',
      paneId,
      participants: session.participants,
      controller: session.controller,
      hasControl: session.hasControl,
      readOnly: session.isReadOnly,
      hostLocked: session.isHostLocked,
      ended: false,
      size: session.size,
    })
    await this.#whileListed(shareId, { role: 'guest', session, view, pageId, missed }, () => session.join())
    logger.info('joined share', { shareId })
    return { shareId, paneId }
  }

  /** Ends a hosted share for everyone, or leaves a joined one. */
  stop(shareId: string): void {
    const share = this.#find(shareId)
    // A hosted share stays listed until its session reports `onEnded`, which leads to `#finish`.
    if (share.role === 'host') return share.session.end()
    share.session.leave()
    // A guest is removed at once. If leaving also triggers `onEnded`, that second `#finish` finds
    // no entry and emits nothing.
    this.#finish(shareId, 'ended')
  }

  releaseControl(shareId: string): void {
    const share = this.#find(shareId)
    // For a host, releasing means taking control back from whoever has it; a guest gives up its
    // own.
    if (share.role === 'host') share.session.takeControl()
    else share.session.releaseControl()
  }

  hosted(shareId: string, refusal: string): ShareHostSession {
    const share = this.#find(shareId)
    // An unknown id has already failed in `#find` with another error, so this refusal always means
    // a joined share.
    if (share.role !== 'host') throw internalError('FORBIDDEN', refusal)
    return share.session
  }

  joined(shareId: string, refusal: string): ShareGuestSession {
    const share = this.#find(shareId)
    if (share.role !== 'guest') throw internalError('VALIDATION', refusal)
    return share.session
  }

  list(): ShareStateView[] {
    return [...this.#shares.values()].map((share) => share.view())
  }

  get #crypto() {
    return this.#context.app.entities.context.crypto
  }

  async #account(): Promise<{ relay: RelayPort; userId: string; serverUrl: string }> {
    const { account, sync } = this.#context.app
    const { user, serverUrl } = await account.status()
    // A share needs all three: a user, a server address and a relay. `sync` itself may be absent
    // too.
    if (!user || !serverUrl || !sync?.relay) throw errorWithText('NOT_SIGNED_IN_share')
    return { relay: sync.relay, userId: user.id, serverUrl }
  }

  /** Listed already while it starts, so that it can be stopped; removed again if the start fails. */
  async #whileListed<Result>(shareId: string, share: Share, start: () => Promise<Result>): Promise<Result> {
    this.#shares.set(shareId, share)
    try {
      return await start()
    } catch (error) {
      // Has no effect if the share was stopped while it started. No last view is emitted here; the
      // caller learns of the failure from the error.
      this.#shares.delete(shareId)
      throw error
    }
  }

  #find(shareId: string): Share {
    const share = this.#shares.get(shareId)
    if (!share) throw errorWithText('NOT_FOUND_record', { id: shareId })
    return share
  }

  #notify(shareId: string): void {
    const share = this.#shares.get(shareId)
    if (share) this.#emit(share.view())
  }

  #emit(view: ShareStateView): void {
    this.#notifications.hub.shareState(view)
    this.#context.options.events.emit('share.state', view)
  }

  #notifyOfControlRequest(shareId: string, { participants }: ShareHostSession, userId: string): void {
    // The request brings only a user id. If no participant has it, the name is empty and the
    // request is still reported.
    const name = participants.find((person) => person.userId === userId)?.name ?? ''
    this.#notifications.hub.shareControlRequest(shareId, name)
    this.#context.options.events.emit('share.controlRequest', { shareId, userId, name })
  }

  #show(shareId: string, pageId: number, missed: NewestOutput, data: Uint8Array): void {
    // While locked, no output reaches a page. Otherwise it goes only to the page that joined, not
    // to all windows.
    if (this.#context.isLocked()) missed.push(data)
    else this.#context.options.events.emitTo(pageId, 'share.output', { shareId, data })
  }

  #tellGuests(isLocked: boolean): void {
    for (const share of this.#shares.values()) if (share.role === 'host') share.session.setLocked(isLocked)
  }

  #showMissed(): void {
    for (const [shareId, share] of this.#shares)
      if (share.role === 'guest')
        for (const data of share.missed.take()) this.#show(shareId, share.pageId, share.missed, data)
  }

  /** The policies of another vault may now apply. */
  #followMoves(newIds: ReadonlyMap<string, string>): Promise<void> {
    // With a map of a to b, a share of host a now belongs to b, and one of host c keeps c. All ids
    // change before the policies are read, so none is looked up by its old id.
    for (const share of this.#shares.values())
      if (share.role === 'host') share.hostId = newIds.get(share.hostId ?? '') ?? share.hostId
    return this.#followPolicies()
  }

  async #followPolicies(): Promise<void> {
    const hosted = [...this.#shares.values()].filter((share) => share.role === 'host')
    // Each policy is fetched on its own, so a slow one does not delay the others. One failure
    // rejects the whole promise.
    await Promise.all(
      hosted.map(async ({ session, hostId }) => session.follow(await sharePolicy(this.#context.app, hostId))),
    )
  }

  #stopWhere(isMeant: (share: Share) => boolean): void {
    // `stop` may delete the entry that is being visited. A Map allows this during iteration and
    // still visits the rest.
    for (const [shareId, share] of this.#shares) if (isMeant(share)) this.stop(shareId)
  }

  #finish(shareId: string, end: ShareEnd): void {
    const share = this.#shares.get(shareId)
    if (!share) return
    // Removed before the view is emitted, so a second end of the same share returns above and
    // pages hear of one end only.
    this.#shares.delete(shareId)
    // Any reason but 'ended' becomes a flag of its own name: a reason x adds `x: true`. The spread
    // comes after `view()`, so that these values win over the session's.
    const why = end === 'ended' ? {} : { [end]: true }
    this.#emit({ ...share.view(), ended: true, hasControl: false, ...why })
  }
}

/** The link holds the key, so an error must not quote any of it. */
function readingInvite(make: () => ShareGuestSession): ShareGuestSession {
  try {
    return make()
  } catch (error) {
    // Only the code of a known error is kept. Its message is replaced and no cause is attached, as
    // either could contain the link.
    throw internalError(isVelmarchError(error) ? error.code : 'CRYPTO_BAD_INVITE', 'Invalid share link')
  }
}
