import { cp } from 'node:fs/promises'
import { unlessMissing } from '#core-model/errors'
import { AppContainer } from '../container/container.ts'
import type { CorePort } from '../context/options.ts'
import { EventBus } from '../ipc/event-bus.ts'
import { profilePaths } from '../profile/paths.ts'
import { ProfileManager } from '../profile/profiles.ts'
import type { MainProcess } from '../shell/main-process.ts'

/** Without a core, nothing that a profile starts by itself, such as a forward, reaches a host. */
const NO_CORE: CorePort = {
  client: () => Promise.reject(new Error('A profile that is being checked has no core')),
  onCrash: () => () => {},
}

/** Opens a copy of the installation's active profile in `folder`, since the application may have the real one open. */
export async function withProfileCopy(
  main: MainProcess,
  userData: string,
  folder: string,
  check: (container: AppContainer) => Promise<void>,
): Promise<void> {
  const [real, copy] = [await new ProfileManager(userData).activePaths(), profilePaths(folder)]
  for (const [from, to] of [
    [real.secrets, copy.secrets],
    [real.snapshots, copy.snapshots],
    [real.db, copy.db],
    [`${real.db}-wal`, `${copy.db}-wal`],
  ] as const)
    await unlessMissing(cp(from, to, { recursive: true, dereference: true }))

  const events = new EventBus(
    () => [],
    () => true,
  )
  const container = new AppContainer({ ...(await main.containerOptions(copy)), core: NO_CORE, events })
  try {
    // The container keeps the error in `failure`.
    await container.start().catch(() => {})
    await check(container)
  } finally {
    await container.close()
  }
}

export function containerStatus(container: AppContainer): string {
  const { failure, lock } = container
  if (failure)
    throw new Error(
      `the profile could not be opened: ${failure.step}, ${failure.reason} (${failure.code}): ${failure.detail}`,
    )
  return container.hasApp
    ? `profile open, locked=${container.isLocked()}, secrets: ${lock?.mode}`
    : `secrets: ${lock?.mode}, awaiting passphrase`
}
