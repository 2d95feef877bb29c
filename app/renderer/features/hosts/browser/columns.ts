/** The cells of the list view, for its header and its rows. Each further one shows once the list is wide enough. */
export const CELL = {
  name: 'flex min-w-0 flex-4 items-center gap-2',
  address: 'min-w-0 flex-5 truncate @max-xl:hidden',
  system: 'w-32 shrink-0 truncate @max-3xl:hidden',
  where: 'min-w-0 flex-4 truncate @max-5xl:hidden',
  status: 'flex w-34 shrink-0',
}

/** A column that would be empty for every host shown is left out. */
export interface TableColumns {
  hasSystem: boolean
  hasWhere: boolean
}
