/** Class names that several components share, so that similar controls look the same. */

/** Menus, lists and popovers. */
export const floatingClass = 'z-floating rounded-lg border bg-raised text-text shadow-floating outline-none'

/** Distance of a floating element from its trigger and from the edge of the window, in pixels. */
export const FLOATING_OFFSETS = { sideOffset: 4, collisionPadding: 8 } as const

/** An entry of a menu or of a picker's list. The highlight also shows the focus. */
export const entryClass =
  'flex min-h-control-sm cursor-default items-center gap-3 rounded-sm px-2 py-1 outline-none highlighted:text-on-primary highlighted:**:text-on-primary! preset:highlighted:bg-primary'

/** The frame of text fields and pickers. The focus ring is on the border, so that it is never clipped. */
export const fieldFrameClass =
  'min-w-0 rounded-md border border-control bg-surface text-text -outline-offset-1 preset:w-full enabled:hover:border-muted disabled:cursor-not-allowed disabled:opacity-50 view-only:cursor-default! view-only:border-transparent! view-only:bg-hover view-only:opacity-100!'

export const invalidClass = 'aria-invalid:border-danger! aria-invalid:outline-danger'

export const inputClass = `${fieldFrameClass} preset:h-control preset:px-2.5`

/** A closed `Select` or `Combobox`. */
export const pickerClass = `${inputClass} flex items-center gap-2 text-left`
export const pickerListClass =
  'max-h-(--radix-popper-available-height) max-w-(--radix-popper-available-width) min-w-(--radix-popper-anchor-width)'

/** Headings, from large to small: a screen, the record in its detail pane, a section of either or of a form. */
export const screenTitleClass = 'text-xl font-semibold'
export const detailTitleClass = 'text-lg font-semibold wrap-anywhere'
export const sectionTitleClass = 'text-base font-semibold'

/** A box for commands, keys and file contents. */
export const codeClass =
  'rounded-md bg-hover px-3 py-2 font-mono text-sm/5 wrap-anywhere whitespace-pre-wrap select-text'

/** The small label of a fact or a column. */
export const captionClass = 'text-xs font-semibold tracking-wider text-muted uppercase'

/** A settings row. A full-width part, such as `RowError`, goes on a line of its own. */
export const rowClass = 'flex min-h-row w-full flex-wrap items-center gap-x-4 gap-y-1.5 px-3 py-2'

/** A settings row with a choice control, which moves below the label while the `SettingsGroup` is narrow. */
export const choiceRowClass = `${rowClass} @max-lg/settings:flex-col @max-lg/settings:flex-nowrap @max-lg/settings:items-start`
