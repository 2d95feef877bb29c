/*
 * Keeps a realtime channel in memory: what a service sends is recorded in `sent`, and a test emits
 * on `presence` or `opened` to reach the listeners registered through the port.
 */
import { Emitter } from '#core-model/emitter'
import type { PresenceMessage, RealtimePort } from '#services/account/sync-ports'

const rethrow = (_: string, { error }: { error: unknown }) => {
  throw error
}

/** Simulates the realtime channel of an account. The test acts as the server. */
export class FakeRealtime implements RealtimePort {
  readonly sent: [vaultId: string, hostIds: string[]][] = []
  readonly presence = new Emitter<[PresenceMessage]>(rethrow, '')
  readonly opened = new Emitter(rethrow, '')
  isOpen = true

  sendPresence(vaultId: string, hostIds: string[]): boolean {
    // While closed, nothing is recorded and the sender gets false.
    if (this.isOpen) this.sent.push([vaultId, hostIds])
    return this.isOpen
  }

  onPresence(listener: (message: PresenceMessage) => void): () => void {
    return this.presence.on(listener)
  }

  onRealtimeOpen(listener: () => void): () => void {
    return this.opened.on(listener)
  }
}
