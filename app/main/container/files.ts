/*
 * Builds the file services of one profile and gives them what they need from the container: the
 * core, the sessions, the windows, the settings and the person. The services do not know the
 * container; they get small functions that look things up when called. Two moments are passed on
 * from outside: a window that is ready, and a channel that is about to close. On closing, all
 * running work is ended here.
 */
import { TerminalBackground } from '../files/background.ts'
import type { CorePorts } from '../files/copying.ts'
import { EditInPlace } from '../files/edit-in-place.ts'
import { FilePreview } from '../files/preview.ts'
import { FilePull } from '../files/pull.ts'
import { FilePush } from '../files/push.ts'
import { type PersonPorts, UnsentEdits } from '../files/unsent-edits.ts'
import { TerminalUpload } from '../files/upload.ts'
import type { AppContainer } from './container.ts'

/** The services that bring files to this computer or from it, tied to one profile. */
export class FileServices {
  readonly push: FilePush
  readonly pull: FilePull
  readonly filePreview: FilePreview
  readonly editInPlace: EditInPlace
  readonly terminalUpload: TerminalUpload
  readonly terminalBackground: TerminalBackground
  readonly #unsent: UnsentEdits

  constructor(container: AppContainer) {
    const { options } = container
    const { events, paths } = options
    // Functions instead of values, because this constructor runs while the container is still
    // being built. Reading `container.app` at this point would throw if the profile is not open.
    const ports: CorePorts = { core: () => container.core(), sessions: () => container.sessions() }
    const label = async (hostId: string) => {
      const host = await container.app.entities.get(hostId)
      // Falls back to the id for a host that has been deleted, or an id that belongs to another
      // type of record.
      return host?.type === 'host' ? host.label : hostId
    }
    const person: PersonPorts = {
      openPath: (path) => options.openPath(path),
      confirm: (question) => container.confirm(question),
    }
    // One instance is shared: editing in place records its unsent edits in it, and `onWindowReady`
    // reminds of them.
    this.#unsent = new UnsentEdits(paths.unsentEdits, person)
    this.push = new FilePush({ ...ports, label, emit: (view) => events.emit('push.state', view) })
    this.pull = new FilePull({ ...ports, label, emit: (view) => events.emit('pull.state', view) })
    this.filePreview = new FilePreview(ports)
    this.editInPlace = new EditInPlace({
      ...ports,
      ...person,
      // `liveSessions` does not bring up a session manager, so asking for the channels gives an
      // empty list when there is none.
      channels: () => container.liveSessions?.listSftps() ?? [],
      prompts: container.prompts,
      watch: (path, onChange) => options.watch(path, onChange),
      unsent: this.#unsent,
      openWith: {
        // Read from the settings at each call, so a change applies without building the service
        // again.
        get: () => container.app.settings.get()['sftp.openWith'],
        set: (apps) => container.app.settings.set({ 'sftp.openWith': apps }),
      },
      tempRoot: paths.editTemp,
    })
    this.terminalUpload = new TerminalUpload({
      ...ports,
      emit: (event) => events.emit('terminal.upload', event),
      tempRoot: paths.uploadTemp,
    })
    this.terminalBackground = new TerminalBackground(paths.terminalBackground)
  }

  /** A window has a page now, in which to tell of edits that were left unsent. */
  onWindowReady(): void {
    this.#unsent.remind()
  }

  /** Before the channel itself closes. */
  closeSftp(sftpId: string): Promise<void> {
    // The preview is told first and not waited for; the returned promise covers the edits.
    this.filePreview.closeSftp(sftpId)
    return this.editInPlace.closeSftp(sftpId)
  }

  /** While the connections are still open, so that what is cancelled leaves no part file on its host. */
  async close(): Promise<void> {
    // The other four are disposed side by side, so a slow one does not hold up the start of the
    // rest.
    this.filePreview.dispose()
    await Promise.all([
      this.push.dispose(),
      this.pull.dispose(),
      this.terminalUpload.dispose(),
      this.editInPlace.disposeAll(),
    ])
  }
}
