export const HOST_DRAG_MIME = 'application/x-velmarch-host-ids'

export function startHostDrag(data: DataTransfer, hostIds: readonly string[]): void {
  data.setData(HOST_DRAG_MIME, JSON.stringify(hostIds))
  data.effectAllowed = 'move'
}

export const isHostDrag = (data: DataTransfer): boolean => data.types.includes(HOST_DRAG_MIME)

export function readHostDrop(data: DataTransfer): string[] {
  try {
    const ids: unknown = JSON.parse(data.getData(HOST_DRAG_MIME))
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
  } catch {
    // The data may come from any other program.
    return []
  }
}
