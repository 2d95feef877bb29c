/*
 * Provides the interface's icons as components that take little more than a class name. Pictures
 * from lucide-react are wrapped once, when the module loads, and exported under the name of their
 * use, so a picture can be exchanged here without touching the places that show it. Icons that
 * depend on a prop pick their picture or class while rendering. Custom drawings and the window
 * buttons are plain SVG elements that share one set of stroke attributes.
 */
import {
  Activity,
  ArrowRightLeft,
  ArrowUp,
  Bell,
  Box,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronUp,
  CircleArrowDown,
  CircleCheck,
  CircleDot,
  CodeXml,
  Columns2,
  Copy,
  CornerDownRight,
  DollarSign,
  Ellipsis,
  File,
  FileText,
  Flag,
  Folder,
  FolderInput,
  Funnel,
  GitBranch,
  History,
  Info,
  KeyRound,
  Keyboard,
  Laptop,
  LayoutGrid,
  LoaderCircle,
  Lock,
  Menu,
  Minus,
  Monitor,
  OctagonAlert,
  Palette,
  PanelLeft,
  PanelRight,
  Plug,
  Plus,
  Radio,
  Repeat,
  RotateCw,
  Search,
  Server,
  Settings2,
  ShieldCheck,
  Smartphone,
  Sparkles,
  SquareTerminal,
  Star,
  Sun,
  Tablet,
  Terminal,
  Trash2,
  TriangleAlert,
  UserRound,
  X,
  type LucideIcon,
} from 'lucide-react'
import { type ReactNode, memo } from 'react'
import { cn } from './cn.ts'

/** Icons use the text colour and are hidden from screen readers: the surrounding control has the accessible name. */
export interface IconProps {
  className?: string
}

/**
 * Render an icon as an element and don't call it like a function: what `icon` returns is a memo
 * object at run time, although this type looks callable.
 */
export type Icon = (props: IconProps) => ReactNode

const iconClass = 'shrink-0 preset:size-4'

/** Takes a further picture of the family into the set. The library builds each from scratch whenever it renders. */
/* @__NO_SIDE_EFFECTS__ */
export function icon(Picture: LucideIcon): Icon {
  // The only prop is a string, so memo's shallow comparison is enough to skip a render when the
  // parent renders again with the same class. Call `icon` at module level: inside a component,
  // each render would make a new component type, and React would mount the picture anew.
  return memo<IconProps>(({ className }) => <Picture aria-hidden className={cn(iconClass, className)} />)
}

export const WarningIcon = icon(TriangleAlert)
export const ErrorIcon = icon(OctagonAlert)
export const SuccessIcon = icon(CircleCheck)
export const MoreIcon = icon(Ellipsis)
export const CheckIcon = icon(Check)
export const DashIcon = icon(Minus)
export const CloseIcon = icon(X)
export const HostsIcon = icon(Server)
export const ComputerIcon = icon(Monitor)
export const SessionsIcon = icon(SquareTerminal)
export const SftpIcon = icon(FolderInput)
export const KeychainIcon = icon(KeyRound)
export const KnownHostsIcon = icon(ShieldCheck)
export const LogsIcon = icon(FileText)
export const RecordIcon = icon(CircleDot)
export const SettingsIcon = icon(Settings2)
export const SidePanelIcon = icon(PanelRight)
export const SidebarIcon = icon(PanelLeft)
export const LockIcon = icon(Lock)
export const FolderIcon = icon(Folder)
export const FileIcon = icon(File)
export const CopyIcon = icon(Copy)
export const TrashIcon = icon(Trash2)
export const FilterIcon = icon(Funnel)
export const ArrowUpIcon = icon(ArrowUp)
export const RefreshIcon = icon(RotateCw)
export const PlusIcon = icon(Plus)
export const UserIcon = icon(UserRound)
export const PaletteIcon = icon(Palette)
export const KeyboardIcon = icon(Keyboard)
export const SparkleIcon = icon(Sparkles)
export const BranchIcon = icon(GitBranch)
export const ServiceIcon = icon(Sun)
export const MenuIcon = icon(Menu)
export const OverviewIcon = icon(LayoutGrid)
export const BroadcastIcon = icon(Radio)
export const SplitIcon = icon(Columns2)
export const SnippetsIcon = icon(CodeXml)
export const ForwardingIcon = icon(ArrowRightLeft)
export const SearchIcon = icon(Search)
export const DownloadIcon = icon(CircleArrowDown)
export const SwapIcon = icon(Repeat)
export const InfoIcon = icon(Info)
export const PulseIcon = icon(Activity)
export const PlugIcon = icon(Plug)
export const PromptIcon = icon(Terminal)
export const SubcommandIcon = icon(CornerDownRight)
export const FlagIcon = icon(Flag)
export const ValueIcon = icon(Box)
export const VariableIcon = icon(DollarSign)
export const HistoryIcon = icon(History)
export const BellIcon = icon(Bell)

export function Spinner({ className }: IconProps) {
  return <LoaderCircle aria-hidden className={cn(iconClass, 'animate-spin', className)} />
}

/**
 * The library draws outlines with a fill attribute of "none". The class wins over that attribute,
 * so a filled star takes the text colour inside as well.
 */
export function StarIcon({ filled = false, className }: IconProps & { filled?: boolean }) {
  return <Star aria-hidden className={cn(iconClass, filled && 'fill-current', className)} />
}

/**
 * The keys are also the permitted values of `direction`, so a new entry here extends the prop's
 * type.
 */
const CHEVRONS = { up: ChevronUp, right: ChevronRight, left: ChevronLeft, down: ChevronDown }

export function ChevronIcon({ direction = 'right', className }: IconProps & { direction?: keyof typeof CHEVRONS }) {
  const Picture = CHEVRONS[direction]
  return <Picture aria-hidden className={cn(iconClass, className)} />
}

/**
 * Partial makes a lookup possibly undefined, so the compiler insists on a case for kinds that are
 * not listed.
 */
const DEVICES: Partial<Record<string, LucideIcon>> = {
  phone: Smartphone,
  tablet: Tablet,
  laptop: Laptop,
  desktop: Monitor,
}

/** A kind that is unknown to this version leaves an empty space. */
export function DeviceIcon({ kind, className }: IconProps & { kind: string }) {
  // A plain lookup would also find what objects inherit: the kind "constructor" would give a
  // function, which React would then try to render.
  const Picture = Object.hasOwn(DEVICES, kind) ? DEVICES[kind] : undefined
  // Without children, `Line` is an empty SVG with the same size classes as the pictures, so the
  // text beside it stays aligned with other rows.
  return Picture ? <Picture aria-hidden className={cn(iconClass, className)} /> : <Line className={className} />
}

/** The frame for a custom icon, 16 units wide, with the same stroke as the others. */
export function Line({ className, children }: IconProps & { children?: ReactNode }) {
  return (
    <svg aria-hidden viewBox="0 0 16 16" strokeWidth={1.4} {...OUTLINE} className={cn(iconClass, className)}>
      {children}
    </svg>
  )
}

/**
 * Read only while an icon renders, when the whole module has run, so `Line` may stand above it.
 * Without `as const`, the values would widen to string, which the SVG props for line caps and
 * joins don't accept.
 */
const OUTLINE = { fill: 'none', stroke: 'currentColor', strokeLinecap: 'round', strokeLinejoin: 'round' } as const

/**
 * These calls run while the module loads and work because `windowIcon` is a hoisted function
 * declaration; as a const arrow function it would have to stand above them. The line runs from 1.5
 * to 10.5, which leaves the same margin on both sides of the 12 units.
 */
export const WindowMinimizeIcon = windowIcon('M1.5 6.5h9')
export const WindowMaximizeIcon = windowIcon('M1.5 1.5h9v9h-9z')
/**
 * The front square spans 1.5 to 8.5 across and 3.5 to 10.5 down. The second part starts on its top
 * edge at 3.5, goes up 2, right 7, down 7 and back left 2, so the hidden corner of the rear square
 * is not drawn.
 */
export const WindowRestoreIcon = windowIcon('M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2')
/**
 * After the first diagonal the pen is at 10.5, 10.5. The move by 0, -9 takes it to the upper right
 * corner, where the second diagonal starts.
 */
export const WindowCloseIcon = windowIcon('m1.5 1.5 9 9m0-9-9 9')

/* @__NO_SIDE_EFFECTS__ */
function windowIcon(path: string): Icon {
  return ({ className }) => (
    <svg
      aria-hidden
      viewBox="0 0 12 12"
      strokeWidth={1.1}
      {...OUTLINE}
      className={cn('shrink-0 preset:size-3', className)}
    >
      <path d={path} />
    </svg>
  )
}
