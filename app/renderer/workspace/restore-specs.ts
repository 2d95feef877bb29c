import type { PaneSpec } from '#core-model/records/workspace'

type HostSpec = Extract<PaneSpec, { kind: 'host' }>

/** The saved form of each restored host pane by pane id, until its session is ready to return to the saved folder. */
export const restoreSpecs = new Map<string, HostSpec>()

export function takeRestoreSpec(paneId: string): HostSpec | undefined {
  const spec = restoreSpecs.get(paneId)
  restoreSpecs.delete(paneId)
  return spec
}
