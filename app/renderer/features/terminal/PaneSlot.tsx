import { Boundary } from '../../frame/Boundary.tsx'
import { type PaneSlotEntry, type PaneSlotProps, getPaneSlot, useRegistered } from '../../frame/registry.ts'

/** Renders what features have registered for a slot of a terminal pane. */
export function PaneSlot({ slot, ...props }: Pick<PaneSlotEntry, 'slot'> & PaneSlotProps) {
  return useRegistered(() => getPaneSlot(slot)).map(({ id, component: Component }) => (
    <Boundary key={id} name={id}>
      <Component {...props} />
    </Boundary>
  ))
}
