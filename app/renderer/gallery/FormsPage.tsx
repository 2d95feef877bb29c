/*
 * Shows the form controls working, with a handful of state values behind them. Several controls
 * share one value on purpose: the cursor choice drives the select, the cards, the segmented
 * control and the pick rows, and one boolean drives checkboxes, switches and the navigation row.
 * Changing one control therefore moves the others, which shows that each follows its value from
 * outside. Nothing is saved, so the values start over when the page is mounted again.
 */
import { useState } from 'react'
import { Checkbox } from '../kit/controls/Checkbox.tsx'
import { ChoiceCards } from '../kit/controls/ChoiceCards.tsx'
import { Combobox } from '../kit/controls/Combobox.tsx'
import { Field } from '../kit/forms/Field.tsx'
import { FieldRow } from '../kit/forms/FieldRow.tsx'
import { FormSection } from '../kit/forms/FormSection.tsx'
import { InfoRow } from '../kit/forms/InfoRow.tsx'
import { Input } from '../kit/controls/Input.tsx'
import { MultiPicker } from '../kit/controls/MultiPicker.tsx'
import { NumberField } from '../kit/controls/NumberField.tsx'
import { PickRow } from '../kit/controls/PickRow.tsx'
import { PolicyLock, managedSetting } from '../kit/forms/PolicyLock.tsx'
import { SettingErrorsProvider, SettingLocksProvider } from '../kit/forms/RowError.tsx'
import { RowText } from '../kit/forms/RowText.tsx'
import { SearchField } from '../kit/controls/SearchField.tsx'
import { SegmentedControl } from '../kit/controls/SegmentedControl.tsx'
import { Select } from '../kit/controls/Select.tsx'
import { Group } from '../kit/forms/Group.tsx'
import { NavRow } from '../kit/forms/NavRow.tsx'
import { choiceRowClass } from '../kit/styles.ts'
import { SwitchRow } from '../kit/forms/SwitchRow.tsx'
import { Textarea } from '../kit/controls/Textarea.tsx'
import { HOSTS } from './samples.ts'
import { Specimens, optionsOf } from './Specimen.tsx'

/**
 * The id is what gets stored and the label is what gets shown, so two hosts with the same label
 * remain separate choices. The combobox and the multi-picker share this list.
 */
const JUMP_HOSTS = HOSTS.map(({ id, label }) => ({ value: id, label }))
/**
 * The order matters: the pick rows take the first three entries, which leaves out the disabled
 * one. An option added before it would need that slice to grow.
 */
const CURSORS = [...optionsOf(['block', 'bar', 'underline']), { value: 'hidden', label: 'Hidden', disabled: true }]
/**
 * Sample of a setting that a team has fixed. Its own key plays no part in finding the row; the
 * provider below hands this lock to the row whose settingKey is "locked".
 */
const LOCK = managedSetting({ teamId: 'team', teamName: 'Operations', key: 'hosts.keysOnly', reason: 'Audit of 2026' })

/**
 * The settings rows find their error and lock by settingKey through two providers. Errors are an
 * object, so "failed" picks the text stored under that name. Locks are a function: it returns a
 * lock element for "locked" and false for other keys, which React draws as nothing.
 */
export function FormsPage() {
  // Kept as text so that an empty field can be told from a number. With "2222" the field gets a
  // handler for clearing the override; that handler sets "", which is falsy, so the next render
  // passes none and the inherited 22 is left.
  const [port, setPort] = useState('2222')
  // Starts filled so that the search field is seen with text in it; no list on this page is
  // filtered by it.
  const [query, setQuery] = useState('prod')
  // Undefined means that no jump host is chosen yet.
  const [jump, setJump] = useState<string>()
  const [picked, setPicked] = useState<string[]>([])
  const [cursor, setCursor] = useState('block')
  // Some controls show the opposite and so must also write the opposite. While this is true "Keep
  // alive" is unticked; ticking it reports true, stores false and unticks "Forward the agent". The
  // disabled controls have a constant value and do not follow it.
  const [isOn, setOn] = useState(true)
  // The type includes the third state, so the setter can serve directly as the checkbox's handler.
  const [mixed, setMixed] = useState<boolean | 'indeterminate'>('indeterminate')
  // Each htmlFor must match its control's id, and labelId the aria-labelledby of the segmented
  // control, or the control loses its name for screen readers. The startup command is in braces
  // because a quoted JSX attribute would keep \n as two characters instead of a line break.
  return (
    <Specimens>
      <FormSection title="Fields" description="With hint, error, inherited value and help">
        <Field label="Label" htmlFor="label" required error="Enter a name.">
          <Input id="label" />
        </Field>
        <FieldRow hint="Where the host is reached.">
          <Field label="Address" htmlFor="address">
            <Input id="address" placeholder="web1.example.com" />
          </Field>
          <Field
            label="Port"
            htmlFor="port"
            help="host.port"
            inherited={{ value: '22' }}
            onClearOverride={port ? () => setPort('') : undefined}
          >
            <NumberField id="port" min={1} max={65_535} value={port} onValueChange={setPort} />
          </Field>
        </FieldRow>
        <Field label="Username" htmlFor="user" inherited={{ value: 'deploy', sourceName: 'Production' }}>
          <Input id="user" disabled defaultValue="Disabled" />
        </Field>
        <Field label="Fingerprint" htmlFor="print">
          <Input id="print" readOnly value="View only" />
        </Field>
        <Field label="Notes" htmlFor="notes" hint="Only you and your team see them.">
          <Textarea id="notes" />
        </Field>
      </FormSection>
      <FormSection title="Pickers">
        <SearchField value={query} onChange={setQuery} />
        <Field label="Jump host" htmlFor="jump">
          <Combobox id="jump" options={JUMP_HOSTS} value={jump} onValueChange={setJump} />
        </Field>
        <Field label="Cursor" htmlFor="cursor">
          <Select id="cursor" options={CURSORS} value={cursor} onValueChange={setCursor} />
        </Field>
        <MultiPicker aria-label="Hosts" options={JUMP_HOSTS} values={picked} onValuesChange={setPicked} />
        <ChoiceCards
          aria-label="Cursor"
          options={CURSORS.map(({ value, label }) => ({ value, title: label, description: 'One sentence about it.' }))}
          value={cursor}
          onValueChange={setCursor}
        />
        <Checkbox label="Forward the agent" help="host.agentForwarding" checked={isOn} onCheckedChange={setOn} />
        <Checkbox label="Keep alive" checked={!isOn} onCheckedChange={(checked) => setOn(!checked)} />
        <Checkbox label="Some of the files" checked={mixed} onCheckedChange={setMixed} />
        <Checkbox label="Disabled" disabled checked onCheckedChange={setOn} />
      </FormSection>
      <FormSection title="Settings">
        <SettingErrorsProvider value={{ failed: 'The setting could not be saved.' }}>
          <SettingLocksProvider value={(key) => key === 'locked' && <PolicyLock item={LOCK} />}>
            <Group>
              <SwitchRow
                label="Agent forwarding"
                description="For hosts that do not set it themselves."
                help="host.agentForwarding"
                value={isOn}
                onValueChange={setOn}
              />
              <SwitchRow label="Copy on select" settingKey="failed" value={!isOn} onValueChange={(on) => setOn(!on)} />
              <SwitchRow label="Keys only" settingKey="locked" disabled value onValueChange={setOn} />
              <div className={choiceRowClass}>
                <RowText label="Cursor" labelId="cursor-row" />
                <SegmentedControl aria-labelledby="cursor-row" options={CURSORS} value={cursor} onChange={setCursor} />
              </div>
              <InfoRow label="Version" value="1.0.0" />
              <InfoRow label="Startup command" value={'cd /srv/app\ntmux attach'} stacked />
              <NavRow
                label="App lock"
                description="Opens a page of its own."
                value="Off"
                onSelect={() => setOn(!isOn)}
              />
            </Group>
          </SettingLocksProvider>
        </SettingErrorsProvider>
        <div className="grid grid-cols-3 gap-2">
          {CURSORS.slice(0, 3).map(({ value, label }) => (
            <PickRow
              key={value}
              selected={value === cursor}
              selectedLabel="Selected"
              hoverHint="Preview"
              onClick={() => setCursor(value)}
            >
              {label}
            </PickRow>
          ))}
        </div>
      </FormSection>
    </Specimens>
  )
}
