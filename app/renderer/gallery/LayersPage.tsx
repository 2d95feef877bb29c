/*
 * Opens the kit's layers from buttons. One state value names the dialog that is shown, so no two
 * of them can be open together. Menus, popover and tooltip are opened through their own triggers,
 * and a toast is sent by a plain call on click.
 */
import { useState } from 'react'
import { Button } from '../kit/controls/Button.tsx'
import { ConfirmDialog } from '../kit/layers/ConfirmDialog.tsx'
import { ContextMenu } from '../kit/layers/ContextMenu.tsx'
import { Dialog } from '../kit/layers/Dialog.tsx'
import { useForm } from '../kit/forms/form-state.ts'
import { FormDialog } from '../kit/forms/FormDialog.tsx'
import { Menu } from '../kit/layers/Menu.tsx'
import { Popover } from '../kit/layers/Popover.tsx'
import { type ToastInput, toast } from '../kit/layers/toast.ts'
import { TextField } from '../kit/forms/TextField.tsx'
import { Tooltip } from '../kit/layers/Tooltip.tsx'
import { codeClass } from '../kit/styles.ts'
import { errorText } from '../validation/error-text.ts'
import { validateName } from '../validation/fields.ts'
import { SampleEditor } from './SampleEditor.tsx'
import { MENU, say } from './samples.ts'
import { Specimen, Specimens } from './Specimen.tsx'

/**
 * Each name is button text, key and state value in one. The state's type comes from this list, so
 * renaming an entry makes the comparisons below fail to compile until they follow.
 */
const LAYERS = ['Confirm', 'Form', 'Full size', 'Editor', 'View-only editor'] as const

/**
 * The key labels the button and the value goes to toast unchanged. say('Restored') is called once,
 * when the module loads, and what it returns is the handler for Undo.
 */
const TOASTS: Record<string, ToastInput> = {
  Info: { title: 'Copied', description: 'The clipboard clears in 30 s.' },
  Success: { title: 'Key installed', variant: 'success' },
  Warning: { title: 'Two files were skipped', variant: 'warning' },
  Error: { title: 'Connection refused', description: 'Nothing listens on port 22 of 10.4.0.12.', variant: 'error' },
  Action: { title: 'Host deleted', action: { label: 'Undo', onSelect: say('Restored') } },
}

export function LayersPage() {
  const [shown, show] = useState<(typeof LAYERS)[number]>()
  // Also serves as onOpenChange, whose argument it ignores: the buttons do the opening, so a
  // change reported by a dialog can only mean closing.
  const close = () => show(undefined)
  // The confirm and full-size dialogs stay mounted and follow their open prop. The form and the
  // editor are mounted just while shown, so they begin afresh: a name typed and then abandoned is
  // gone at the next opening.
  return (
    <Specimens>
      <Specimen title="Dialogs">
        {LAYERS.map((layer) => (
          <Button key={layer} onClick={() => show(layer)}>
            {layer}
          </Button>
        ))}
      </Specimen>
      <Specimen title="Floating">
        <Menu trigger={<Button>Menu</Button>} items={MENU} />
        <ContextMenu items={MENU}>
          <Button>Right click</Button>
        </ContextMenu>
        <Popover trigger={<Button>Popover</Button>} contentProps={{ 'aria-label': 'Popover' }}>
          It closes on Escape and on a click outside.
        </Popover>
        <Tooltip content="Known hosts" side="bottom">
          <Button>Tooltip</Button>
        </Tooltip>
      </Specimen>
      <Specimen title="Toasts">
        {Object.entries(TOASTS).map(([label, input]) => (
          <Button key={label} onClick={() => toast(input)}>
            {label}
          </Button>
        ))}
      </Specimen>

      <ConfirmDialog
        open={shown === 'Confirm'}
        destructive
        title="Delete web-prod-01?"
        description="Its port forwarding rules go with it."
        confirmLabel="Delete"
        onConfirm={close}
        onCancel={close}
      />
      {shown === 'Form' && <SampleForm onClose={close} />}
      <Dialog
        open={shown === 'Full size'}
        onOpenChange={close}
        size="full"
        title="nginx.conf"
        footer={<Button onClick={close}>Close</Button>}
      >
        <pre className={`${codeClass} flex-1`}>worker_processes auto;</pre>
      </Dialog>
      {(shown === 'Editor' || shown === 'View-only editor') && (
        <SampleEditor viewOnly={shown !== 'Editor'} onClose={close} />
      )}
    </Specimens>
  )
}

/** Built like every dialog with fields. */
function SampleForm({ onClose }: { onClose: () => void }) {
  const form = useForm({
    values: { name: '' },
    // The result has the same keys as values, so an error finds its field by name.
    validate: ({ name }) => ({ name: errorText(validateName(name)) }),
    submit: onClose,
  })
  // The spreads come last, so what the form supplies wins over a prop of the same name written
  // before it.
  return (
    <FormDialog open onOpenChange={onClose} title="New folder" submitLabel="Create" {...form.dialog}>
      <TextField label="Name" required autoFocus {...form.field('name')} />
    </FormDialog>
  )
}
