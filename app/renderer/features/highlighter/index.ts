/*
 * Importing this registers the highlighter for terminals and gives the test probe its statistics.
 */
import { setHighlightProbe } from '../../test-probe.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { highlightStats, highlighterAddon } from './addon.ts'

registerTerminalAddon(highlighterAddon)
setHighlightProbe(highlightStats)
