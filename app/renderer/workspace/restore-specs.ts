import type { PaneSpec } from '#core-model/records/workspace'

/** By pane id: the saved form of a reopened host pane, until its session is there to enter the folder again. */
export const restoreSpecs = new Map<string, Extract<PaneSpec, { kind: 'host' }>>()

export function takeRestoreSpec(paneId: string): PaneSpec | undefined {
  const spec = restoreSpecs.get(paneId)
  restoreSpecs.delete(paneId)
  return spec
}
