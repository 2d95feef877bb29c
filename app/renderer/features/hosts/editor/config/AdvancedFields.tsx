/*
 * Draws the advanced settings as titled groups, one per section. SettingFields renders the plain
 * settings from their descriptors, while the startup snippet, proxy, host chain, environment and
 * notifications are passed in as components under their field keys. The proxy, chain and
 * notification fields read their own value from useConfigField and hand a complete new value to
 * set, where undefined means that the setting is inherited. Environment variables take another
 * path: they are edited as rows in the form's values, next to a flag that tells whether an
 * override exists.
 */
import { Fragment, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { ProxySpec } from '#core-model/hosts/proxy'
import { NOTIFY_TRIGGERS, normalizeTriggers } from '#core-model/notifications/notifications'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { IconButton } from '../../../../kit/controls/IconButton.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { NumberField } from '../../../../kit/controls/NumberField.tsx'
import { SecretInput } from '../../../../kit/controls/SecretInput.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { useHostOptions } from '../../../../kit/controls/record-options.ts'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { ChevronIcon, CloseIcon, PlusIcon } from '../../../../kit/icons.tsx'
import { captionClass } from '../../../../kit/styles.ts'
import { useConfigEdit, useConfigField } from './context.ts'
import type { EnvRow } from './draft.ts'
import { type AdvancedSection, INHERIT, NONE } from './fields.ts'
import { hopName } from './hints.ts'
import { IdRefField } from './IdRefField.tsx'
import { SettingFields, type SettingFieldsProps } from './SettingFields.tsx'

/**
 * The order of the groups here is their order on screen. A key in `own` must equal the key of a
 * field whose kind is 'own', because SettingFields looks the component up by that key and renders
 * nothing when the lookup fails. An empty object means that ScalarField can draw the whole
 * section.
 */
export function AdvancedFields() {
  return (
    <>
      <Subgroup section="startup" own={{ startupSnippetId: <IdRefField fieldKey="startupSnippetId" /> }} />
      <Subgroup section="network" own={{ proxy: <ProxyField />, hostChain: <ChainField />, env: <EnvField /> }} />
      <Subgroup section="ssh" own={{}} />
      <Subgroup section="terminal" own={{}} />
      <Subgroup section="telnet" own={{}} />
      <Subgroup section="mosh" own={{}} />
      <Subgroup section="wake" own={{}} />
      <Subgroup section="misc" own={{ notify: <NotifyField /> }} />
    </>
  )
}

/**
 * Ties `own` to `section` through the type parameter, so a group that lacks a component its
 * section needs does not compile. The title is hidden from assistive technology because the group
 * already carries the same text as its label; otherwise it would be read twice.
 */
function Subgroup<Place extends AdvancedSection>({ section, own }: SettingFieldsProps<Place>) {
  const { t } = useTranslation('hosts')
  // Widened from the type parameter to the plain union, so that the template below forms a union
  // of concrete translation keys.
  const name: AdvancedSection = section
  const title = t(`editor.sections.${name}`)
  return (
    <div
      role="group"
      aria-label={title}
      className="flex flex-col gap-3 border-t pt-3 not-last:pb-1 first:border-0 first:pt-0"
    >
      <p aria-hidden className={captionClass}>
        {title}
      </p>
      <SettingFields section={section} own={own} />
    </div>
  )
}

/**
 * Shows the triggers in force, whether own or inherited. The first click on an inherited set
 * stores a full copy of it with that one trigger flipped, so from then on the field no longer
 * follows the inherited value.
 */
function NotifyField() {
  const { t } = useTranslation('hosts')
  const { own, inherited, set, frame } = useConfigField('notify')
  // The click handler flips one trigger by comparing two booleans. With A and B in force, a click
  // on B keeps A (true !== false) and drops B (true !== true); a click on C adds it (false !==
  // true). Filtering NOTIFY_TRIGGERS rather than appending keeps the stored list in the fixed
  // order, whatever the order of the clicks.
  const inForce = normalizeTriggers(own ?? inherited)
  return (
    <Field {...frame} hint={t('editor.notify.hint')}>
      <div role="group" aria-label={frame.label} className="flex flex-wrap gap-1.5">
        {NOTIFY_TRIGGERS.map((trigger) => (
          <Chip
            key={trigger}
            selected={inForce.includes(trigger)}
            onClick={() => set(NOTIFY_TRIGGERS.filter((other) => inForce.includes(other) !== (other === trigger)))}
          >
            {t(`editor.notify.${trigger}`)}
          </Chip>
        ))}
      </div>
    </Field>
  )
}

/**
 * The order is that of the menu, and the first entry is the type of a proxy that is created
 * without one.
 */
const TYPES = ['socks5', 'socks4', 'http'] as const
/**
 * Port that a newly created proxy starts with, whichever type is picked first.
 */
const USUAL_PORT = 1080

/**
 * The own value has three states: undefined inherits, null is an explicit "none", and an object is
 * a proxy. The detail fields appear only for an object, so an inherited proxy is not editable here
 * until a type is chosen.
 */
function ProxyField() {
  const { t } = useTranslation('hosts')
  const { form } = useConfigEdit()
  const { id, own: proxy, set, unset, frame } = useConfigField('proxy')

  // Builds the whole proxy from defaults, the current value and the patch, in that order, so later
  // parts win. Spreading undefined or null adds nothing, which lets the same function create a
  // proxy: from null, a patch of type 'http' gives host '' and port 1080. From an existing proxy,
  // the same patch keeps its host and port.
  function change(patch: Partial<ProxySpec>): void {
    const { username, password, ...rest } = { type: TYPES[0], host: '', port: USUAL_PORT, ...proxy, ...patch }
    // SOCKS4 has no passwords.
    const hasPassword = password !== undefined && rest.type !== 'socks4'
    // Optional members are left out rather than stored empty: an empty username or a false
    // condition spreads to nothing. A change to 'socks4' therefore drops the password for good,
    // and changing back does not restore it. The password is tested against undefined, so the
    // input below turns an emptied text into undefined to have it removed.
    set({ ...rest, ...(username && { username }), ...(hasPassword && { password }) })
  }

  // An emptied port becomes Number('') = 0, and 0 is shown as an empty text again, so the user can
  // clear the field and type a new number without a stray zero.
  return (
    <>
      <Field {...frame}>
        <Select
          id={id}
          value={proxy === undefined ? INHERIT : (proxy?.type ?? NONE)}
          onValueChange={(type) => (type === INHERIT ? set(undefined) : type === NONE ? set(null) : change({ type }))}
          options={[...unset, ...TYPES.map((value) => ({ value, label: value.toUpperCase() }))]}
        />
      </Field>
      {proxy && (
        <>
          <FieldRow>
            <TextField
              label={t('editor.fields.proxyHost')}
              help="host.proxyHost"
              required
              value={proxy.host}
              onValueChange={(host) => change({ host })}
              {...form.check('proxyHost')}
            />
            <Field
              label={t('editor.fields.proxyPort')}
              htmlFor="proxy-port"
              help="host.proxyPort"
              {...form.check('proxyPort')}
            >
              <NumberField
                id="proxy-port"
                min={1}
                value={String(proxy.port || '')}
                onValueChange={(text) => change({ port: Number(text) })}
              />
            </Field>
          </FieldRow>
          <FieldRow>
            <TextField
              label={t(proxy.type === 'socks4' ? 'editor.fields.proxyUserId' : 'editor.fields.proxyUsername')}
              help="host.proxyUsername"
              value={proxy.username ?? ''}
              onValueChange={(username) => change({ username })}
              {...form.check('proxyUsername')}
            />
            {proxy.type !== 'socks4' && (
              <Field
                label={t('editor.fields.proxyPassword')}
                htmlFor="proxy-password"
                help="host.proxyPassword"
                {...form.check('proxyPassword')}
              >
                <SecretInput
                  id="proxy-password"
                  value={proxy.password ?? ''}
                  onValueChange={(password) => change({ password: password || undefined })}
                />
              </Field>
            )}
          </FieldRow>
        </>
      )}
    </>
  )
}

/**
 * Limit for adding: the picker disappears once the chain has this many hops. A longer chain that
 * is already stored is still listed and can be reordered or shortened.
 */
const MAX_HOPS = 8

/**
 * An empty array is truthy, so it counts as an own chain and opens the list, which then shows the
 * text for a direct connection. Without an own chain there is only the button, and it starts the
 * override with an empty array. Testing the length instead would make that button seem to do
 * nothing.
 */
function ChainField() {
  const { t } = useTranslation('hosts')
  const { own: chain, set, frame } = useConfigField('hostChain')
  return (
    <Field {...frame}>
      {chain ? (
        <Hops chain={chain} onChange={set} />
      ) : (
        <Button size="sm" className="self-start" onClick={() => set([])}>
          {t(frame.inherited ? 'editor.addOverride' : 'editor.chainAdd')}
        </Button>
      )}
    </Field>
  )
}

/**
 * Edits the ordered list of host ids. Each action passes a new array to onChange and leaves
 * `chain` as it was, since it belongs to the form and the memo below compares it by identity.
 */
function Hops({ chain, onChange }: { chain: string[]; onChange: (chain: string[]) => void }) {
  const { t } = useTranslation('hosts')
  const { records, id: ownId } = useConfigEdit()
  const { hosts } = records
  // The array is memoized so that the hook gets the same one until the hosts change.
  const sorted = useHostOptions(useMemo(() => [...hosts.values()], [hosts]))
  // Leaves out the edited host itself and the hosts already in the chain, so the picker can add
  // neither a loop to itself nor a duplicate.
  const candidates = useMemo(
    () => sorted.filter(({ value }) => value !== ownId && !chain.includes(value)),
    [sorted, ownId, chain],
  )
  // Takes the hop out first and then inserts it, so `to` is its index in the result. With [a, b,
  // c], move(2, 1) goes through [a, b] to [a, c, b]. Both indexes must be in range: -1 would count
  // from the end, which is why the buttons at the ends are disabled.
  const move = (from: number, to: number) => onChange(chain.toSpliced(from, 1).toSpliced(to, 0, chain[from]!))

  return (
    <>
      {chain.length === 0 ? (
        <HelpText>{t('editor.chainDirect')}</HelpText>
      ) : (
        <ol className="divide-y rounded-md border bg-surface">
          {chain.map((hop, index) => {
            // A hop that is not among the options gets its label from hopName. The key below is
            // the id for the first occurrence and the index for a repeated one, so [a, b, a] gives
            // a, b and 2; using the id for both would produce duplicate keys.
            const label = sorted.find(({ value }) => value === hop)?.label ?? hopName(t, hop, records)
            return (
              <li key={chain.indexOf(hop) === index ? hop : index} className="flex items-center gap-1 py-1 pr-1 pl-2.5">
                <span className="w-4 text-muted tabular-nums">{index + 1}.</span>
                <span className="min-w-0 flex-1 truncate">{label}</span>
                <IconButton
                  size="sm"
                  label={t('editor.chainMoveUp', { label })}
                  disabled={index === 0}
                  onClick={() => move(index, index - 1)}
                >
                  <ChevronIcon direction="up" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('editor.chainMoveDown', { label })}
                  disabled={index === chain.length - 1}
                  onClick={() => move(index, index + 1)}
                >
                  <ChevronIcon direction="down" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('editor.chainRemove', { label })}
                  onClick={() => onChange(chain.toSpliced(index, 1))}
                >
                  <CloseIcon />
                </IconButton>
              </li>
            )
          })}
        </ol>
      )}
      {candidates.length > 0 && chain.length < MAX_HOPS && (
        <Combobox
          aria-label={t('editor.chainAdd')}
          placeholder={t('editor.chainAddPlaceholder')}
          value={undefined}
          onValueChange={(hop: string) => onChange([...chain, hop])}
          options={candidates}
        />
      )}
    </>
  )
}

/**
 * The override exists when the flag is set, even if no rows are left, so an empty set of variables
 * differs from an inherited one. Flag and rows change in a single call, both when the override
 * starts and when it is cleared. It starts with one blank row, ready for typing.
 */
function EnvField() {
  const { t } = useTranslation('hosts')
  const { values, change } = useConfigEdit().form
  // Only the frame is taken, for the label and the inherited hint. Its clear action is replaced
  // below, because the rows are not written through set.
  const { frame } = useConfigField('env')
  return (
    <Field
      {...frame}
      hint={t('editor.envAcceptEnvHint')}
      onClearOverride={values.envOverride ? () => change({ envOverride: false, envRows: [] }) : undefined}
    >
      {values.envOverride ? (
        <Variables rows={values.envRows} onChange={(envRows) => change({ envRows })} />
      ) : (
        <Button
          size="sm"
          className="self-start"
          onClick={() => change({ envOverride: true, envRows: [{ name: '', value: '' }] })}
        >
          {t(frame.inherited ? 'editor.addOverride' : 'editor.envAdd')}
        </Button>
      )}
    </Field>
  )
}

/**
 * Edits the rows by position. They have no id, and two may share a name while the user is typing,
 * so neither could serve as a key. The inputs are controlled, so after a deletion the following
 * rows simply show the values that moved up.
 */
function Variables({ rows, onChange }: { rows: readonly EnvRow[]; onChange: (rows: readonly EnvRow[]) => void }) {
  const { t } = useTranslation(['hosts', 'common'])
  // Called as a plain function, not used as a component: a component defined during rendering
  // would be a new type each time, and React would remount the input and lose the focus at every
  // keystroke. Focus is requested on mount only, so emptying an existing name later does not move
  // it.
  const input = (row: EnvRow, index: number, member: keyof EnvRow) => (
    <Input
      aria-label={t(member === 'name' ? 'editor.envName' : 'editor.envValue')}
      className="font-mono"
      spellCheck={false}
      // Only a newly added row is empty.
      autoFocus={member === 'name' && row.name === ''}
      value={row[member]}
      onChange={({ target }) => onChange(rows.with(index, { ...row, [member]: target.value }))}
    />
  )
  return (
    <>
      {rows.length === 0 ? (
        <HelpText>{t('editor.envNone')}</HelpText>
      ) : (
        <div className="grid grid-cols-[2fr_3fr_auto] items-center gap-1.5">
          <span className="text-sm text-muted">{t('editor.envNameHeading')}</span>
          <span className="col-span-2 text-sm text-muted">{t('editor.envValueHeading')}</span>
          {rows.map((row, index) => (
            <Fragment key={index}>
              {input(row, index, 'name')}
              {input(row, index, 'value')}
              <IconButton
                size="sm"
                label={t('common:actions.delete')}
                onClick={() => onChange(rows.toSpliced(index, 1))}
              >
                <CloseIcon />
              </IconButton>
            </Fragment>
          ))}
        </div>
      )}
      <Button size="sm" className="self-start" onClick={() => onChange([...rows, { name: '', value: '' }])}>
        <PlusIcon />
        {t('common:actions.add')}
      </Button>
    </>
  )
}
