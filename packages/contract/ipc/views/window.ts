import { z } from 'zod'

export const WindowState = z.object({ focused: z.boolean(), maximized: z.boolean(), fullscreen: z.boolean() })
export type WindowState = z.infer<typeof WindowState>

/**
 * Determines how the title bar is drawn. "overlay": by the page, with the system's buttons on top. "inset": by the
 * page, with the system's buttons inside. "frameless": only by the page. "system": by the system.
 */
const CHROME_STYLES = ['overlay', 'inset', 'frameless', 'system'] as const
export const ChromeStyle = z.enum(CHROME_STYLES)
export type ChromeStyle = z.infer<typeof ChromeStyle>

export const WindowChromeView = z.object({
  style: ChromeStyle,
  /** The side on which this desktop places window buttons. */
  controls: z.enum(['left', 'right']),
  /** The chosen setting, which applies after the next start. */
  systemTitleBar: z.boolean(),
  restartNeeded: z.boolean(),
  /** Why the system draws the title bar although the setting says otherwise. */
  forced: z.literal('wslg').nullable(),
  state: WindowState,
})
export type WindowChromeView = z.infer<typeof WindowChromeView>

export const WindowControlAction = z.enum(['minimize', 'toggleMaximize', 'close'])
export type WindowControlAction = z.infer<typeof WindowControlAction>

const Offset = z.int().min(-20_000).max(20_000)
/** Resizes a frameless window by its top edge. Offsets are relative to the start of the drag. */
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
/** The appearance of the page's own title bar, which the system's buttons must match. */
export const TitleBarLook = z.object({
  scheme: z.enum(['light', 'dark']),
  height: z.int().min(24).max(96),
  color: HexColor,
  symbolColor: HexColor,
  inactiveSymbolColor: HexColor,
})
export type TitleBarLook = z.infer<typeof TitleBarLook>
