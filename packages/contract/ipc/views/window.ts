import { z } from 'zod'

export const WindowState = z.object({ focused: z.boolean(), maximized: z.boolean(), fullscreen: z.boolean() })
export type WindowState = z.infer<typeof WindowState>

/**
 * Who draws the title bar. "overlay": the page, with the system's buttons over it; "inset": the page, with the
 * system's buttons inside; "frameless": the page alone; "system": the system.
 */
const CHROME_STYLES = ['overlay', 'inset', 'frameless', 'system'] as const
export const ChromeStyle = z.enum(CHROME_STYLES)
export type ChromeStyle = z.infer<typeof ChromeStyle>

export const WindowChromeView = z.object({
  style: ChromeStyle,
  /** Where this desktop has its window buttons. */
  controls: z.enum(['left', 'right']),
  /** As chosen; it applies from the next start. */
  systemTitleBar: z.boolean(),
  restartNeeded: z.boolean(),
  /** Why the system draws it although that was not chosen. */
  forced: z.literal('wslg').nullable(),
  state: WindowState,
})
export type WindowChromeView = z.infer<typeof WindowChromeView>

export const WindowControlAction = z.enum(['minimize', 'toggleMaximize', 'close'])
export type WindowControlAction = z.infer<typeof WindowControlAction>

const Offset = z.int().min(-20_000).max(20_000)
/** A frameless window drawn larger by its top edge; the offsets count from where the drag began. */
export const WindowResizeDrag = z.object({
  edge: z.enum(['top', 'top-left', 'top-right']),
  phase: z.enum(['start', 'move', 'end']),
  dx: Offset,
  dy: Offset,
})
export type WindowResizeDrag = z.infer<typeof WindowResizeDrag>

const HexColor = z
  .string()
  .regex(/^#[0-9a-fA-F]{6}$/)
  .optional()
/** The page's own title bar, which the system's buttons must match. */
export const TitleBarLook = z.object({
  scheme: z.enum(['light', 'dark']),
  height: z.int().min(24).max(96),
  color: HexColor,
  symbolColor: HexColor,
  inactiveSymbolColor: HexColor,
})
export type TitleBarLook = z.infer<typeof TitleBarLook>
