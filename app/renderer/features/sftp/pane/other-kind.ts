import { isRemote } from '../../../workspace/files/targets.ts'
import { otherPane } from '../browsers.ts'
import { type PaneModel, usePane } from './pane-model.ts'

/** What the other pane of the browser shows. */
export function useOtherKind(pane: PaneModel): 'none' | 'local' | 'remote' {
  return usePane(otherPane(pane) ?? pane, ({ target }) => (isRemote(target) ? 'remote' : target.kind))
}
