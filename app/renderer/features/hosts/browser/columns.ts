/** The cells of the list view, for both header and rows. The later ones show only if the list is wide enough. */
export const CELL = {
  name: 'flex min-w-0 flex-4 items-center gap-2',
  address: 'min-w-0 flex-5 truncate @max-xl:hidden',
  system: 'w-32 shrink-0 truncate @max-3xl:hidden',
  where: 'min-w-0 flex-4 truncate @max-5xl:hidden',
  status: 'flex w-34 shrink-0',
}

/** Whether a column shows: only if at least one host has a value for it. */
export interface TableColumns {
  hasSystem: boolean
  hasWhere: boolean
}
