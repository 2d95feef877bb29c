/*
 * Passes requests about shared sessions to `shares`. Starting, joining, stopping and listing go to
 * it directly. The others first look up the share by the role they need, `hosted` or `joined`,
 * with the sentence that explains who may do this.
 */
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerShareHandlers(router: Router, { shares }: AppContainer): void {
  router.handle('share.start', (request) => shares.start(request))
  // The invitation is joined for the window that sent the request.
  router.handle('share.join', ({ inviteUrl }, { senderId }) => shares.join(inviteUrl, senderId))
  router.handle('share.stop', ({ shareId }) => shares.stop(shareId))
  router.handle('share.releaseControl', ({ shareId }) => shares.releaseControl(shareId))
  router.handle('share.list', () => shares.list())

  // Looked up as a hosted share for each request, so the role is checked at the time of the
  // action.
  router.handle('share.admit', ({ shareId, userId }) =>
    shares.hosted(shareId, 'Only the host admits guests').admit(userId),
  )
  router.handle('share.deny', ({ shareId, userId }) =>
    shares.hosted(shareId, 'Only the host admits guests').deny(userId),
  )
  router.handle('share.grantControl', ({ shareId, userId }) =>
    shares.hosted(shareId, 'Only the host grants control').grantControl(userId),
  )

  router.handle('share.requestControl', ({ shareId }) =>
    shares.joined(shareId, 'Only a guest asks for control').requestControl(),
  )
  // The guest's window is told whether its input was accepted, as it may lack control.
  router.handle('share.write', ({ shareId, data }) => ({
    accepted: shares.joined(shareId, 'The host types into its own session').write(data),
  }))
  router.handle('share.resize', ({ shareId, cols, rows }) => ({
    accepted: shares.joined(shareId, 'The host resizes its own session').resize(cols, rows),
  }))
}
