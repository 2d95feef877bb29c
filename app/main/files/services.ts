/*
 * Builds the file services of a profile and connects them to its events. The services get
 * functions for the core and the sessions and ask for them when needed. Changes of pushes, pulls
 * and other transfers also update the run notes, which gather unfinished work from all three.
 * Closing the profile disposes of the services that hold running work.
 */
import { baseNameOf } from '#sessions/remote-files'
import type { SessionManager } from '#sessions/session/manager'
import type { ProfileContext } from '../context/context.ts'
import type { RunNotes, UnendedRun } from '../fleet/cut-short.ts'
import { hostLabel } from '../fleet/job.ts'
import { TerminalBackground } from './background.ts'
import type { CorePorts } from './copying.ts'
import { EditInPlace } from './edit-in-place.ts'
import { FilePreview } from './preview.ts'
import { FilePull } from './pull.ts'
import { FilePush } from './push.ts'
import { type PersonPorts, UnsentEdits } from './unsent-edits.ts'
import { TerminalUpload } from './upload.ts'

/** The services of one profile that copy files to and from this computer. */
export class FileServices {
  readonly push: FilePush
  readonly pull: FilePull
  readonly filePreview: FilePreview
  readonly editInPlace: EditInPlace
  readonly terminalUpload: TerminalUpload
  readonly terminalBackground: TerminalBackground

  constructor(context: ProfileContext, notes: RunNotes) {
    const { options } = context
    const { events, paths } = options
    const ports: CorePorts = { core: () => context.core(), sessions: () => context.sessions() }
    const label = (hostId: string) => hostLabel(context.app, hostId)
    const person: PersonPorts = {
      openPath: (path) => options.openPath(path),
      notify: (notice) => context.notify(notice),
      translate: () => options.language.notify(),
      errorText: (error) => options.language.errorText(error),
    }
    const unsent = new UnsentEdits(paths.unsentEdits, person)
    // Refreshes the notes before the event goes out, so whoever handles the event finds them
    // updated.
    const report: typeof events.emit = (event, view) => {
      notes.update()
      return events.emit(event, view)
    }
    this.push = new FilePush({ ...ports, label, emit: (view) => report('push.state', view) })
    this.pull = new FilePull({
      ...ports,
      label,
      emit: (view) => report('pull.state', view),
      tempRoot: paths.pullTemp,
    })
    // Runs anew whenever the notes ask, so it reads the current jobs. `liveSessions` may be
    // undefined, which counts as no copies.
    notes.add(() => [...unkeptCopies(context.liveSessions), ...this.push.unended(), ...this.pull.unended()])
    // Plain transfers do not pass through `report`, so they need a listener of their own. It is
    // registered per session manager, with its removal left in `offs`.
    context.on('sessionsMade', ({ manager, offs }) => offs.push(manager.transfers.onChange(() => notes.update())))
    this.filePreview = new FilePreview(ports)
    this.editInPlace = new EditInPlace({
      ...ports,
      ...person,
      // Without live sessions the answer is an empty list.
      channels: () => context.liveSessions?.sftps.list() ?? [],
      prompts: context.prompts,
      watch: (path, onChange) => options.watch(path, onChange),
      unsent,
      openWith: {
        get: () => context.app.settings.get()['sftp.openWith'],
        set: (apps) => context.app.settings.set({ 'sftp.openWith': apps }),
      },
      tempRoot: paths.editTemp,
    })
    this.terminalUpload = new TerminalUpload({
      ...ports,
      emit: (event) => events.emit('terminal.upload', event),
      tempRoot: paths.uploadTemp,
    })
    this.terminalBackground = new TerminalBackground(paths.terminalBackground)

    context.on('pageReady', () => unsent.remind())
    // Edits that could not be sent get another try as soon as a channel is back.
    context.on('sessionsMade', ({ manager, offs }) =>
      offs.push(manager.sftps.onReturned(() => this.editInPlace.sendWaiting())),
    )
    // Previews and pulls are tied to the page that asked for them. Pushes have no owner and are
    // left alone.
    context.on('pageLost', (pageId) => {
      this.filePreview.closeOwner(pageId)
      this.pull.forgetOwner(pageId)
    })
    context.on('sftpClosing', (sftpId) => this.filePreview.closeSftp(sftpId))
    context.onClose('services', () => this.#dispose())
  }

  async #dispose(): Promise<void> {
    this.filePreview.dispose()
    await Promise.all([
      this.push.dispose(),
      this.pull.dispose(),
      this.terminalUpload.dispose(),
      this.editInPlace.disposeAll(),
    ])
  }
}

/**
 * A copy of several paths goes by the name of the first. `waiting` stays empty, as a copy has no
 * queue of hosts.
 */
function unkeptCopies(sessions: SessionManager | undefined): UnendedRun[] {
  const copies = sessions?.transfers.listUnkept() ?? []
  return copies.map(({ src, dst }) => {
    // Local ends drop out: a copy from this computer to channel "a" gives ["a"], one between two
    // hosts gives both ids.
    const ends = [src, dst].flatMap(({ target }) => (target.kind === 'sftp' ? target.sftpId : []))
    // A channel that is no longer listed adds no label, so `begun` can be empty.
    const hosts = sessions?.sftps.list().filter(({ sftpId }) => ends.includes(sftpId)) ?? []
    return { name: baseNameOf(src.paths[0]!), begun: hosts.map(({ label }) => label), waiting: [] }
  })
}
