import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerPaneSlot } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { registerConnectScreen } from '../../workspace/connect-progress.ts'
import { createConnectScreenControl } from './pace/control.ts'
import { CutLine, followCutLines } from './terminal/CutLine.tsx'
import { registerTypeAhead } from './terminal/held-input.ts'
import { TerminalConnect } from './terminal/TerminalConnect.tsx'

/**
 * Returns the function that undoes it. The screen is not lazy, because it must be there in the frame that opens a tab.
 */
export function registerConnectFeature(): () => void {
  return stopAll(
    registerConnectScreen(createConnectScreenControl),
    registerTypeAhead(),
    followCutLines(),
    registerPaneSlot({ id: 'cut-line', slot: 'overlay', order: 30, component: CutLine }),
    registerPaneSlot({ id: 'connect', slot: 'overlay', order: 40, component: TerminalConnect }),
    registerDialog(
      'connLog',
      lazyNamed(() => import('./log/ConnectionLog.tsx'), 'ConnectionLog'),
    ),
  )
}
