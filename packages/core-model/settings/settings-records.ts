import { z } from 'zod'
import { boundedText } from '../text/bounded-text.ts'
import type { BackspaceMode } from '../hosts/host-config.ts'
import { TMUX_SESSION_NAME_RE } from '../hosts/tmux.ts'
import { WorkspaceTab } from '../records/workspace.ts'

export const CursorStyle = z.enum(['block', 'underline', 'bar'])
export type CursorStyle = z.infer<typeof CursorStyle>

/** Not validated: invalid patterns and colours are skipped when highlighting. */
export const KeywordHighlightRule = z.object({ regex: z.string(), color: z.string() })
export type KeywordHighlightRule = z.infer<typeof KeywordHighlightRule>

/**
 * The built-in rule sets, in the order in which they are applied. Text that one set has highlighted is skipped by the
 * next.
 */
export const SMART_HIGHLIGHT_SETS = [
  'listing',
  'diff',
  'http',
  'links',
  'addresses',
  'ids',
  'dates',
  'levels',
  'data',
  'paths',
  'numbers',
  'strings',
  'options',
] as const

export const SmartHighlightConfig = z.object({ enabled: z.boolean(), off: z.array(boundedText(32)).max(64) })
export type SmartHighlightConfig = z.infer<typeof SmartHighlightConfig>

export const AiProviderConfig = z.object({
  /** "server" uses the account server, and needs no key. */
  kind: z.enum(['openai', 'anthropic', 'server']),
  baseUrl: z.string(),
  model: z.string(),
  apiKey: z.string().optional(),
})
export type AiProviderConfig = z.infer<typeof AiProviderConfig>

/** The lock is active only if all three are set. */
export const AppLockConfig = z.object({
  enabled: z.boolean(),
  pinHash: z.string().optional(),
  salt: z.string().optional(),
})
export type AppLockConfig = z.infer<typeof AppLockConfig>

/** The bounds of the window when it is not maximized. */
export const WindowBounds = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
  maximized: z.boolean().optional(),
})
export type WindowBounds = z.infer<typeof WindowBounds>

const ThemeColor = boundedText(64).min(1)

/** A built-in or imported theme. Missing colours are derived when it is used. */
export const TerminalTheme = z.object({
  id: z.string().optional(),
  name: z.string().optional(),
  ...themeColors(z.string()),
})
export type TerminalTheme = z.infer<typeof TerminalTheme>

export const CustomTerminalTheme = z.object({
  id: z.string().regex(/^custom-[A-Za-z0-9_-]{1,64}$/),
  name: boundedText(64, z.string().trim()).min(1),
  ...themeColors(ThemeColor),
})
export type CustomTerminalTheme = z.infer<typeof CustomTerminalTheme>

const SavedTab = WorkspaceTab.extend({
  /**
   * The tmux sessions that terminals return to, by pane id. A workspace has none: whoever may change it could have
   * others type into a session that they watch.
   */
  tmuxSessions: z.record(z.string(), z.string().regex(TMUX_SESSION_NAME_RE)).optional().catch(undefined),
})

export const LastSession = z.object({ tabs: z.array(SavedTab), activeTabIndex: z.int().min(0) })
export type LastSession = z.infer<typeof LastSession>

export const SftpTab = z.object({
  hostId: z.string(),
  title: z.string(),
  /** The number of saved terminal tabs before it. Earlier versions did not save it. */
  after: z.int().min(0).optional(),
})

/** The tabs of one window that are saved. */
export const OpenTabs = LastSession.extend({ sftpTabs: z.array(SftpTab) })
export type OpenTabs = z.infer<typeof OpenTabs>

/** The options of a terminal widget, derived from the settings, the host and the session's own appearance. */
export interface TerminalOptions {
  theme: TerminalTheme
  fontFamily: string
  /** Can be between two steps while the user pinches to zoom. */
  fontSize: number
  lineHeight: number
  scrollback: number
  cursorStyle: CursorStyle
  cursorBlink: boolean
  backspace: BackspaceMode
  ligatures: boolean
  wordSeparator?: string
  macOptionIsMeta?: boolean
  boldText?: boolean
  boldIsBright?: boolean
  localEcho?: 'off' | 'auto' | 'always'
  minimumContrastRatio?: number
  highlight?: { smart: boolean; off: string[]; rules: KeywordHighlightRule[] }
  /** Below 1, a background image is visible. */
  backgroundAlpha?: number
}

function themeColors(color: z.ZodString) {
  return {
    foreground: color,
    background: color,
    cursor: color.optional(),
    cursorAccent: color.optional(),
    selectionBackground: color.optional(),
    selectionForeground: color.optional(),
    black: color.optional(),
    red: color.optional(),
    green: color.optional(),
    yellow: color.optional(),
    blue: color.optional(),
    magenta: color.optional(),
    cyan: color.optional(),
    white: color.optional(),
    brightBlack: color.optional(),
    brightRed: color.optional(),
    brightGreen: color.optional(),
    brightYellow: color.optional(),
    brightBlue: color.optional(),
    brightMagenta: color.optional(),
    brightCyan: color.optional(),
    brightWhite: color.optional(),
  }
}
