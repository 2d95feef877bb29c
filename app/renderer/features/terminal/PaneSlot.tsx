import { Boundary } from '../../frame/Boundary.tsx'
import { type PaneSlotEntry, type PaneSlotProps, getPaneSlot, useRegistered } from '../../frame/registry.ts'

/** What the features have registered for one place of a terminal pane. */
export function PaneSlot({ slot, ...props }: Pick<PaneSlotEntry, 'slot'> & PaneSlotProps) {
  return useRegistered(() => getPaneSlot(slot)).map(({ id, component: Component }) => (
    <Boundary key={id} name={id}>
      <Component {...props} />
    </Boundary>
  ))
}
