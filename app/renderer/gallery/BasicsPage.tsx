/*
 * Draws the small building blocks of the kit side by side, each in the looks it can have, so that
 * a change in style can be judged at a glance. Buttons and text backgrounds are multiplied out
 * from the tables below, while the other samples are written out one by one. The page keeps no
 * state of its own; the callbacks given here come from the shared samples.
 */
import { Kbd } from '../commands/Kbd.tsx'
import { Badge } from '../kit/display/Badge.tsx'
import { Button } from '../kit/controls/Button.tsx'
import { CodeBlock } from '../kit/display/CodeBlock.tsx'
import { OutsideLink, OutsideText } from '../kit/display/OutsideText.tsx'
import { Disclosure } from '../kit/controls/Disclosure.tsx'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { FormSection } from '../kit/forms/FormSection.tsx'
import { GlyphTile } from '../kit/display/GlyphTile.tsx'
import { IconButton } from '../kit/controls/IconButton.tsx'
import { HostsIcon, PlusIcon, PromptIcon, RefreshIcon, TrashIcon } from '../kit/icons.tsx'
import { ListRow } from '../kit/screens/ListRow.tsx'
import { Notice } from '../kit/display/Notice.tsx'
import { ProgressBar } from '../kit/display/ProgressBar.tsx'
import { Shortcut } from '../kit/display/Shortcut.tsx'
import { StateDot } from '../kit/display/StateDot.tsx'
import { ViewOnlyNotice } from '../kit/forms/ViewOnlyNotice.tsx'
import { MENU, say } from './samples.ts'
import { Specimen, Specimens } from './Specimen.tsx'

/**
 * Each name is the prop, the React key and the button's text in one; the capitalize class turns
 * "primary" into "Primary" on screen. The list is drawn once for each of the three button states
 * and once more as busy, so its six names give 6 × 4 = 24 buttons. The const assertion keeps the
 * names as literals, which the variant prop can check.
 */
const VARIANTS = ['primary', 'secondary', 'text', 'caution', 'danger', 'link'] as const
/**
 * The key is the sample's text and the value its background, so the same subtle text colour can be
 * compared on all three. Class names are written out whole, because Tailwind generates styles for
 * names it finds in the source, not for ones joined at run time.
 */
const GROUNDS = { Plain: 'bg-surface', Hovered: 'bg-surface-hover', Selected: 'bg-primary-surface' }
/**
 * The key becomes the title and the value is spread onto Button and IconButton alike, so an entry
 * may hold only props that both accept. The spread comes last: a variant or className added here
 * would override the one set on the button. An empty object shows the defaults.
 */
const BUTTON_STATES = { Buttons: {}, 'Small buttons': { size: 'sm' }, 'Disabled buttons': { disabled: true } } as const

/**
 * Takes no props, and its sample values are fixed: the progress bars stand at 62, 40 and 18, and
 * the selected row stays selected. The disclosure gets just a starting state and handles opening
 * and closing itself.
 */
export function BasicsPage() {
  // Some samples are edge cases, to be kept when texts change. In "Ctrl++" the plus sign is both
  // joiner and key, so splitting at each plus would give "Ctrl" and two empty parts, while "⇧⌘K"
  // has no joiner at all. The outside link has a familiar host name before its @, where a URL
  // carries the user name; the real host comes after it.
  return (
    <Specimens>
      {Object.entries(BUTTON_STATES).map(([title, props]) => (
        <Specimen key={title} title={title}>
          {VARIANTS.map((variant) => (
            <Button key={variant} variant={variant} className="capitalize" {...props}>
              {variant}
            </Button>
          ))}
          <IconButton label="Refresh" {...props}>
            <RefreshIcon />
          </IconButton>
          <IconButton label="Delete" variant="secondary" {...props}>
            <TrashIcon />
          </IconButton>
        </Specimen>
      ))}
      <Specimen title="Busy buttons">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} busy className="capitalize">
            {variant}
          </Button>
        ))}
      </Specimen>
      <Specimen title="Shortcuts">
        <Kbd accelerator="Ctrl+Shift+K" platform="linux" />
        <Shortcut text="Ctrl++" />
        <Shortcut text="⇧⌘K" />
      </Specimen>
      <Specimen title="Subtle text on rows">
        {Object.entries(GROUNDS).map(([name, ground]) => (
          <span key={name} className={`rounded-md border px-3 py-1.5 text-subtle ${ground}`}>
            {name}
          </span>
        ))}
      </Specimen>
      <Specimen title="Badges">
        <Badge>Team</Badge>
        <Badge tone="neutral">Read-only</Badge>
        <Badge tone="warning">Expires soon</Badge>
        <Badge tone="danger">Revoked</Badge>
      </Specimen>
      <Specimen title="States">
        <StateDot tone="on" label="Connected" />
        <StateDot tone="busy" label="Syncing" />
        <StateDot tone="off" label="Stopped" />
        <StateDot tone="waiting" label="Waiting for input" />
        <StateDot tone="error" label="Failed" />
        <StateDot tone="news" label="New output" />
        <StateDot tone="on" label="Compact" compact />
      </Specimen>
      <FormSection title="Progress">
        <ProgressBar label="Uploading" value={62} />
        <ProgressBar label="Paused" value={40} tone="muted" />
        <ProgressBar label="Failed" value={18} tone="danger" />
      </FormSection>
      <FormSection title="Notices">
        <ViewOnlyNotice />
        <Notice tone="warning" title="This certificate ends in two days" action={<Button size="sm">Renew</Button>}>
          Hosts that ask for it will refuse you after that.
        </Notice>
        <Notice tone="danger" title="The host key has changed">
          Someone may be listening in.
        </Notice>
      </FormSection>
      <FormSection title="Rows">
        <ListRow
          title="Database tunnel"
          subtitle="127.0.0.1:5432 → db:5432"
          monoSubtitle
          state={{ tone: 'on', label: 'Running' }}
          leading={<GlyphTile glyph="L" />}
          trailing={<Button size="sm">Stop</Button>}
          menu={MENU}
        />
        <ListRow
          title="Local terminal"
          subtitle="Started 5 minutes ago"
          badge={<Badge tone="neutral">Recorded</Badge>}
          leading={<GlyphTile tone="neutral" glyph={<PromptIcon />} />}
          onSelect={say('Local terminal')}
          menu={MENU}
        />
        <ListRow title="Selected" subtitle="With the cursor on it" leading={<GlyphTile glyph="R" />} selected current />
      </FormSection>
      <FormSection title="Code and disclosure">
        <CodeBlock>ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIOMqqnkVzrm0SdG6UOoqKLsabgH5C9okWi0dh2l9GKJl deploy</CodeBlock>
        <OutsideText from="web says">Enter the code that your phone shows.</OutsideText>
        <OutsideLink url="https://github.com@example.net/login" />
        <Disclosure title="Advanced" defaultOpen>
          <p className="text-muted">Drawn only while it is open.</p>
        </Disclosure>
      </FormSection>
      <FormSection title="Empty">
        <EmptyState
          icon={<HostsIcon />}
          title="No hosts yet"
          description="Add the first one, or import those of your SSH configuration."
          action={
            <Button variant="primary">
              <PlusIcon />
              New host
            </Button>
          }
        />
      </FormSection>
    </Specimens>
  )
}
