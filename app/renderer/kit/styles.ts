/** Recipes that several components share, so that what does the same looks the same. */

/** Menus, lists and popovers. */
export const floatingClass = 'z-floating rounded-lg border bg-raised text-text shadow-floating outline-none'

/** Between something that floats and what opened it, and between it and the edge of the window, in pixels. */
export const FLOATING_OFFSETS = { sideOffset: 4, collisionPadding: 8 } as const

/** An entry of a menu or of a picker's list. The highlight is its focus mark. */
export const entryClass =
  'flex min-h-control-sm cursor-default items-center gap-3 rounded-sm px-2 py-1 outline-none data-highlighted:bg-primary/15'

/** The frame of whatever is typed in or picked from. Its focus ring lies on the border, so that nothing clips it. */
export const fieldFrameClass =
  'min-w-0 rounded-md border border-control bg-surface text-text -outline-offset-1 preset:w-full enabled:hover:border-border disabled:cursor-not-allowed disabled:opacity-50'

export const invalidClass = 'aria-invalid:border-danger! aria-invalid:outline-danger'

export const inputClass = `${fieldFrameClass} preset:h-control preset:px-2.5`

/** The closed `Select` or `Combobox`, and the size of its list. */
export const pickerClass = `${inputClass} flex items-center gap-2 text-left`
export const pickerListClass =
  'max-h-(--radix-popper-available-height) max-w-(--radix-popper-available-width) min-w-(--radix-popper-anchor-width)'

/** The small heading of a section or a fact. */
export const captionClass = 'text-xs font-semibold tracking-wider text-muted uppercase'

/** A settings row. A part of full width, such as `RowError`, goes on a line of its own. */
export const rowClass = 'flex min-h-row w-full flex-wrap items-center gap-x-4 gap-y-1.5 px-3 py-2'

/** A settings row with a choice control, which goes under the label while the `SettingsGroup` is narrow. */
export const choiceRowClass = `${rowClass} @max-lg/settings:flex-col @max-lg/settings:flex-nowrap @max-lg/settings:items-start`
