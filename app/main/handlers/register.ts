import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from '../shell/deps.ts'
import { registerAbsentHandlers } from './absent.ts'
import { registerAccountHandlers } from './account.ts'
import { registerAppStateHandlers } from './app-state.ts'
import { registerCertificateAuthorityHandlers } from './certificate-authority.ts'
import { registerDataHandlers } from './data.ts'
import { registerDiagnosticsHandlers } from './diagnostics.ts'
import { registerEntityHandlers } from './entities.ts'
import { registerKeyHandlers } from './keys.ts'
import { registerFileHandlers } from './files.ts'
import { registerFleetHandlers } from './fleet.ts'
import { registerForwardHandlers } from './forwards.ts'
import { registerLockHandlers } from './lock.ts'
import { registerProbeHandlers } from './probes.ts'
import { registerProfileHandlers } from './profile.ts'
import { registerSessionHandlers } from './session.ts'
import { registerShellHandlers } from './shell.ts'
import { registerSnippetHandlers } from './snippets.ts'
import { registerStepCaHandlers } from './step-ca.ts'
import { registerTransferHandlers } from './transfers.ts'
import { registerUpdaterHandlers } from './updater.ts'

/** For each container anew: its handlers replace those of the one before. */
export function registerAllHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  registerShellHandlers(router, container, shell)
  registerLockHandlers(router, container)
  registerProfileHandlers(router, container, shell)
  registerAppStateHandlers(router, container, shell)
  registerEntityHandlers(router, container)
  registerKeyHandlers(router, container)
  registerCertificateAuthorityHandlers(router, container)
  registerStepCaHandlers(router, container, shell)
  registerDataHandlers(router, container)
  registerSessionHandlers(router, container)
  registerFileHandlers(router, container)
  registerTransferHandlers(router, container)
  registerForwardHandlers(router, container)
  registerProbeHandlers(router, container)
  registerSnippetHandlers(router, container)
  registerFleetHandlers(router, container)
  registerAccountHandlers(router, container)
  registerUpdaterHandlers(router, container, shell)
  registerDiagnosticsHandlers(router, container, shell)
  registerAbsentHandlers(router)
}
