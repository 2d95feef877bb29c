import { everythingIn, type RestoreChoices } from '#core-model/records/restore-plan'
import type { LinkedConnect } from '#sessions/connect/ports'
import { SaveGrants } from '#sessions/save-grants'
import { CliBridge } from '../cli/bridge.ts'
import { CompletionSessions } from '../completion/sessions.ts'
import { FileServices } from '../files/services.ts'
import { RunNotes } from '../fleet/cut-short.ts'
import { createCloudSync } from '../import/cloud.ts'
import { SshConfigLink } from '../import/ssh-config-link.ts'
import { Cancellations } from '../ipc/cancellations.ts'
import { DesktopNotifications } from '../notifications/notifications.ts'
import { RecordingServices } from '../recordings/recordings.ts'
import { Shares } from '../share/shares.ts'
import { SnippetService } from '../snippets/service.ts'
import { createDiscovery } from './discovery.ts'
import { ProfileLifecycle } from './lifecycle.ts'
import { createLinks } from './links.ts'
import { OpenTabsOfWindows } from './open-tabs.ts'
import { createPresence } from './presence.ts'
import { UndoableActions } from './undoable.ts'

/**
 * The services of one profile, and the only way for handlers to reach them. A service is one line here: it takes a
 * `ProfileContext` and subscribes itself. Within a stage of `CLOSING_ORDER` they close from top to bottom.
 */
export class AppContainer extends ProfileLifecycle {
  readonly saveGrants = new SaveGrants()
  readonly undoable = new UndoableActions(this)
  readonly links = createLinks(this)
  readonly discovery = createDiscovery(this)
  readonly presence = createPresence(this)
  readonly openTabs = new OpenTabsOfWindows(this)
  readonly runNotes = new RunNotes(this)
  readonly files = new FileServices(this, this.runNotes)
  readonly recordings = new RecordingServices(this)
  readonly completion = new CompletionSessions(this)
  readonly snippets = new SnippetService(this, this.runNotes)
  readonly cli = new CliBridge(this, this.snippets)
  readonly sshConfig = new SshConfigLink(this)
  readonly cloud = createCloudSync(this)
  readonly imports = new Cancellations()
  readonly notifications = new DesktopNotifications(this)
  readonly shares = new Shares(this, this.notifications)

  linkedConnect(hostId: string): Promise<LinkedConnect | null> {
    return this.sshConfig.linkedConnect(hostId)
  }

  /** Includes the terminal background image, if the backup has one. */
  restoreBackup(previewId: string, choices: RestoreChoices) {
    const { exporter, settings } = this.app
    const device = async (record: unknown) => {
      const look = await this.files.terminalBackground.restore(record)
      if (look) await settings.set(look)
    }
    return this.sshConfig.whileRestoring(() => exporter.restore(previewId, choices, { device }))
  }

  /** For a profile that has just replaced a damaged one. */
  async restoreWholeBackup(bytes: Uint8Array, password: string) {
    const plan = await this.app.exporter.previewBackup(bytes, password)
    return this.restoreBackup(plan.previewId, everythingIn(plan))
  }
}
