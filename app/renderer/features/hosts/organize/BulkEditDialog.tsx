/*
 * Changes tags, identity, key, port and group of several hosts at once, and sends only what was
 * changed. The form starts from UNCHANGED, the fields patch its choices, and editOf turns them
 * into the edit to save. The same function decides whether there is anything to submit and lets
 * the key field foresee the identity after the edit, so these agree with what is saved. The fields
 * appear only if all hosts share one vault, since the records on offer come from that vault alone.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { BulkHostEdit } from '#contract/ipc/views/entities'
import type { Host } from '#core-model/hosts/hosts'
import { byName } from '../../../format/collate.ts'
import { Chip } from '../../../kit/controls/Chip.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field, type FieldProps } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { VaultNote } from '../../../kit/forms/VaultNote.tsx'
import { useIdentities, useKeysList, useTags } from '../../../state/entities.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'
import { shortPath, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { without } from '../../../state/without.ts'
import { isPortText } from '../../../validation/fields.ts'
import { INHERIT, NONE } from '../editor/config/fields.ts'
import { tagCounts } from '../model/tags.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { linkedAmong, vaultIdsOf } from '../screen/rights.ts'
import { HiddenHosts } from './Confirmations.tsx'
import { bulkEditHosts } from './operations.ts'
import { TOP_LEVEL, useTargetGroups } from './target-groups.ts'

interface FieldsProps {
  hosts: readonly Host[]
  vaultId: string
  choices: BulkChoices
  choose: (patch: Partial<BulkChoices>) => void
  check: (name: 'port') => Pick<FieldProps, 'error' | 'onBlur' | 'registerField'>
}

export function BulkEditDialog({ hosts, hidden, onClose }: HostsDialogProps<'bulkEdit'>) {
  const { t } = useTranslation('hosts')
  // With hosts from two vaults, otherVaults is not empty and a help text replaces the fields. The
  // choices then stay unchanged, which also keeps the submit button disabled.
  const [vaultId, ...otherVaults] = useMemo(() => vaultIdsOf(hosts), [hosts])
  const form = useForm({
    values: UNCHANGED,
    validate: (choices) => ({ port: isPortInvalid(choices) && t('bulk.portInvalid') }),
    // Closes only if the edit reports success; otherwise the dialog stays open with the choices as
    // they were.
    submit: async (choices) => (await bulkEditHosts(hosts, editOf(choices))) && onClose(),
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('bulk.title', { count: hosts.length })}
      submitLabel={t('bulk.apply')}
      submitDisabled={Object.keys(editOf(form.values)).length === 0 || Boolean(form.errors.port)}
      {...form.dialog}
    >
      <HiddenHosts hosts={hosts} hidden={hidden} />
      {vaultId && otherVaults.length === 0 ? (
        <>
          <VaultNote vaultIds={[vaultId]} use="save" />
          <Fields hosts={hosts} vaultId={vaultId} choices={form.values} choose={form.change} check={form.check} />
        </>
      ) : (
        <HelpText>{t('bulk.oneVault')}</HelpText>
      )}
    </FormDialog>
  )
}

function Fields(props: FieldsProps) {
  const { hosts, vaultId, choices, choose, check } = props
  const { t } = useTranslation('hosts')
  const identities = useIdentities().data?.filter((identity) => identity.vaultId === vaultId) ?? []
  const keys = useKeysList().data?.filter((key) => key.vaultId === vaultId) ?? []
  const { resolve } = useHostResolver()
  const groups = useTargetGroups(vaultId)
  const link = useSshConfigLink()
  const linked = linkedAmong(link, hosts)
  const isLinked = linked.length > 0
  // One linked host with a read-only entry is enough to disable the port for the whole selection;
  // the hint names the file of the first one found.
  const unwritten = linked.find(({ readOnly }) => readOnly)
  const leave = { value: LEAVE, label: t('bulk.leave') } as const
  const inherit = { value: INHERIT, label: t('bulk.inherit') } as const
  const none = { value: NONE, label: t('editor.none') } as const

  // Tells whether a host would have an identity once the current choices are applied, because a
  // chosen key then goes unused.
  function hasIdentity(host: Host): boolean {
    // The default applies only if the edit has no identityId, that is for LEAVE. The choice NONE
    // gives null, which is kept and does not fall back to the host's own identity.
    const { identityId = host.config.identityId } = editOf(choices)
    // Undefined takes away the host's own identity, so that the resolver treats the host like one
    // that sets none.
    const config = { ...host.config, identityId: identityId === 'inherit' ? undefined : identityId }
    return Boolean(resolve({ ...host, config }).identityId.value)
  }

  return (
    <>
      <TagsField {...props} />
      <Field label={t('bulk.identity')} htmlFor="bulk-identity" help="hostBulk.identity">
        <Select
          id="bulk-identity"
          value={choices.identity}
          options={[leave, inherit, none, ...identities.map(({ id, label }) => ({ value: id, label }))]}
          onValueChange={(identity) => choose({ identity })}
        />
      </Field>
      <Field
        label={t('editor.fields.keyId')}
        htmlFor="bulk-key"
        help="hostBulk.key"
        hint={choices.key !== LEAVE && hosts.some(hasIdentity) && t('bulk.keyUnused')}
      >
        <Combobox
          id="bulk-key"
          value={choices.key}
          options={[leave, inherit, none, ...keys.map(({ id, label }) => ({ value: id, label }))]}
          onValueChange={(key) => choose({ key })}
        />
      </Field>
      <Field
        label={t('bulk.port')}
        htmlFor="bulk-port"
        help="hostBulk.port"
        hint={link && unwritten && t('sshConfig.errors.readOnly', { file: shortPath(link, unwritten.file) })}
        {...check('port')}
      >
        <div className="flex gap-2">
          <Select<BulkChoices['portMode']>
            id="bulk-port"
            disabled={unwritten !== undefined}
            value={choices.portMode}
            options={[leave, inherit, { value: SET, label: t('bulk.portSet') }]}
            onValueChange={(portMode) => choose({ portMode })}
          />
          {choices.portMode === SET && (
            <NumberField
              aria-label={t('bulk.port')}
              min={1}
              max={65_535}
              className="w-28"
              value={choices.port}
              onValueChange={(port) => choose({ port })}
            />
          )}
        </div>
      </Field>
      <Field
        label={t('bulk.group')}
        htmlFor="bulk-group"
        help="hostBulk.group"
        hint={isLinked && t('sshConfig.noMove')}
      >
        <Combobox
          id="bulk-group"
          disabled={isLinked}
          value={choices.group}
          options={[leave, { value: TOP_LEVEL, label: t('editor.noGroup') }, ...groups]}
          onValueChange={(group) => choose({ group })}
        />
      </Field>
    </>
  )
}

function TagsField({ hosts, vaultId, choices, choose }: FieldsProps) {
  const { t } = useTranslation('hosts')
  // The filter makes a new array, so sorting in place does not reorder the data of the query.
  const tags = (useTags().data ?? []).filter((tag) => tag.vaultId === vaultId).sort(byName)
  const counts = useMemo(() => tagCounts(hosts), [hosts])
  // With three hosts, a count of 3 is "all", 1 is "some" and a missing entry is "none". The
  // comparison works because tagCounts counts a host once even if it lists a tag twice.
  const coverageOf = (id: string): Coverage =>
    counts.get(id) === hosts.length ? 'all' : counts.has(id) ? 'some' : 'none'
  return (
    <Field
      label={t('bulk.tags')}
      htmlFor="bulk-tags"
      help="hostBulk.tags"
      hint={`${t(tags.length > 0 ? 'bulk.tagsHint' : 'bulk.noTags')} ${t('bulk.newTags')}`}
    >
      <div id="bulk-tags" role="group" aria-label={t('bulk.tags')} className="flex flex-wrap gap-1.5 empty:hidden">
        {tags.map(({ id, name }) => (
          <Chip
            key={id}
            selected={id in choices.tags}
            onClick={() => choose({ tags: stepTag(choices.tags, id, coverageOf(id)) })}
          >
            {t(`bulk.tag.${choices.tags[id] ?? coverageOf(id)}`, { name })}
          </Chip>
        ))}
      </div>
    </Field>
  )
}

/** Values of the pickers that are no record ids. */
const LEAVE = '__leave__'
const SET = '__set__'

type TagChange = 'add' | 'remove'
type Coverage = 'all' | 'some' | 'none'

interface BulkChoices {
  /** In the order in which they were first changed. */
  tags: Readonly<Partial<Record<string, TagChange>>>
  /**
   * The id of a record, or one of LEAVE, INHERIT and NONE. The same goes for the key.
   */
  identity: string
  key: string
  portMode: typeof LEAVE | typeof INHERIT | typeof SET
  /**
   * The text as typed, which may be no valid port. It counts only while portMode is SET.
   */
  port: string
  /**
   * The id of a group, LEAVE or TOP_LEVEL.
   */
  group: string
}

/**
 * Must give an empty edit in editOf, or the dialog could be submitted before anything is chosen.
 */
const UNCHANGED: BulkChoices = { tags: {}, identity: LEAVE, key: LEAVE, portMode: LEAVE, port: '', group: LEAVE }

/**
 * Text left over from an earlier SET does not block the form once the mode is LEAVE or INHERIT
 * again.
 */
const isPortInvalid = ({ portMode, port }: BulkChoices): boolean => portMode === SET && !isPortText(port)

/** Cycles through leave, add and remove. Skips add if every host already has the tag. */
function stepTag(tags: BulkChoices['tags'], tagId: string, coverage: Coverage): BulkChoices['tags'] {
  const change = tags[tagId]
  // The key has to go, not just its value: a chip is shown as selected while its id is in the
  // object.
  if (change === 'remove') return without(tags, tagId)
  // Going from add to remove overwrites the key in place, so the tag keeps its position among the
  // changes.
  return { ...tags, [tagId]: change === 'add' || coverage === 'all' ? 'remove' : 'add' }
}

/** Contains only what changes. */
function editOf({ tags, identity, key, portMode, port, group }: BulkChoices): BulkHostEdit {
  const edit: BulkHostEdit = {}
  // The change forms the property name: a set to add, b to remove and c to add give addTagIds [a,
  // c] and removeTagIds [b]. A list without tags is never created, so it does not count as a
  // change.
  for (const [tagId, change] of Object.entries(tags)) if (change) (edit[`${change}TagIds`] ??= []).push(tagId)
  if (identity !== LEAVE) edit.identityId = recordOf(identity)
  if (key !== LEAVE) edit.keyId = recordOf(key)
  if (portMode === INHERIT) edit.sshPort = 'inherit'
  // The edit is also built while the person types, so an invalid port is left out here: "22" gives
  // 22, while an empty field gives no sshPort at all.
  if (portMode === SET && isPortText(port)) edit.sshPort = Number(port)
  // Null moves the hosts to the top level, whereas a missing property leaves each host in its
  // group.
  if (group !== LEAVE) edit.parentGroupId = group === TOP_LEVEL ? null : group
  return edit
}

/**
 * Null clears the record and "inherit" hands the decision on. LEAVE must be ruled out by the
 * caller, or it would pass as an id.
 */
const recordOf = (choice: string): string | null => (choice === INHERIT ? 'inherit' : choice === NONE ? null : choice)
