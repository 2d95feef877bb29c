import type { PaneSpec } from '#core-model/records/workspace'

/** The saved form of each restored host pane by pane id, until its session is ready to return to the saved folder. */
export const restoreSpecs = new Map<string, Extract<PaneSpec, { kind: 'host' }>>()

export function takeRestoreSpec(paneId: string): PaneSpec | undefined {
  const spec = restoreSpecs.get(paneId)
  restoreSpecs.delete(paneId)
  return spec
}
