/*
 * Places the metrics strip in the panes' strip slot when imported.
 */
import { registerPaneSlot } from '../../frame/registry.ts'
import { MetricsStrip } from './MetricsStrip.tsx'

registerPaneSlot({ id: 'metrics', slot: 'strip', order: 10, component: MetricsStrip })
