/*
 * Gathers the handler groups of the application and registers them on the router in one pass. Each
 * group gets the same router, container and shell, and uses what it needs of them. The handlers
 * keep the container they were given, so a new container needs a new pass, while the shell stays
 * the same. Registration itself waits for nothing; work that takes time belongs in the handlers.
 */
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { registerAccountHandlers } from './account.ts'
import { registerAiHandlers } from './ai.ts'
import { registerAppStateHandlers } from './app-state.ts'
import { registerCertificateAuthorityHandlers } from './certificate-authority.ts'
import { registerCliHandlers } from './cli.ts'
import { registerCloudHandlers } from './cloud.ts'
import { registerCompletionHandlers } from './completion.ts'
import { registerDataHandlers } from './data.ts'
import { registerDiagnosticsHandlers } from './diagnostics.ts'
import { registerEntityHandlers } from './entities.ts'
import { registerFileHandlers } from './files.ts'
import { registerFleetHandlers } from './fleet.ts'
import { registerFolderSyncHandlers } from './folder-sync.ts'
import { registerForwardHandlers } from './forwards.ts'
import { registerImportHandlers } from './import.ts'
import { registerKeyHandlers } from './keys.ts'
import { registerLockHandlers } from './lock.ts'
import { registerLogHandlers } from './logs.ts'
import { registerNotificationHandlers } from './notifications.ts'
import { registerPasskeyHandlers } from './passkeys.ts'
import { registerProbeHandlers } from './probes.ts'
import { registerProfileHandlers } from './profile.ts'
import { registerRecordingHandlers } from './recordings.ts'
import { registerRunHandlers } from './runs.ts'
import { registerSessionHandlers } from './session.ts'
import { registerShareHandlers } from './share.ts'
import { registerShellHandlers } from './shell.ts'
import { registerSnippetHandlers } from './snippets.ts'
import { registerSshConfigHandlers } from './ssh-config.ts'
import { registerSsoHandlers } from './sso.ts'
import { registerStepCaHandlers } from './step-ca.ts'
import { registerSyncHandlers } from './sync.ts'
import { registerTeamOversightHandlers } from './team-oversight.ts'
import { registerTeamHandlers } from './teams.ts'
import { registerTransferHandlers } from './transfers.ts'
import { registerUpdaterHandlers } from './updater.ts'
import type { ShellDeps } from './shell-deps.ts'

/**
 * An import alone registers nothing: a new group must also be entered here, or its channels stay
 * without handlers. Groups that take only a router, or a router and a container, fit this type
 * too, since a function may ignore later arguments. The groups run in this order, and the list is
 * read-only, so each container gets the same set.
 */
const HANDLER_GROUPS: readonly ((router: Router, container: AppContainer, shell: ShellDeps) => void)[] = [
  registerAccountHandlers,
  registerAiHandlers,
  registerAppStateHandlers,
  registerCertificateAuthorityHandlers,
  registerCliHandlers,
  registerCloudHandlers,
  registerCompletionHandlers,
  registerDataHandlers,
  registerDiagnosticsHandlers,
  registerEntityHandlers,
  registerFileHandlers,
  registerFleetHandlers,
  registerFolderSyncHandlers,
  registerForwardHandlers,
  registerImportHandlers,
  registerKeyHandlers,
  registerLockHandlers,
  registerLogHandlers,
  registerNotificationHandlers,
  registerPasskeyHandlers,
  registerProbeHandlers,
  registerProfileHandlers,
  registerRecordingHandlers,
  registerRunHandlers,
  registerSessionHandlers,
  registerShareHandlers,
  registerShellHandlers,
  registerSnippetHandlers,
  registerSshConfigHandlers,
  registerSsoHandlers,
  registerStepCaHandlers,
  registerSyncHandlers,
  registerTeamOversightHandlers,
  registerTeamHandlers,
  registerTransferHandlers,
  registerUpdaterHandlers,
]

/** Called for each new container before it starts. Its handlers replace those of the previous one. */
export function registerAllHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  // Nothing is caught or awaited here. A group that throws stops those after it, and the error
  // reaches the caller. By the time this returns, each group has run, so the router is complete
  // before the container starts.
  for (const register of HANDLER_GROUPS) register(router, container, shell)
}
