/*
 * Lets a person choose the hosts for an action, either by ticking them or by a rule on tags, and
 * names the hosts that the choice matches now. The parent holds the choice: each change goes out
 * through `onChange` as a complete new value and comes back as `value`. Only the last rule and the
 * hosts ticked at the start are kept here. The matched hosts are worked out again from the value,
 * the hosts and the tags, and feed the status line above the field.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { FLEET_HOSTS_MAX } from '#core-model/hosts/fleet'
import type { Host, Tag, TagRule } from '#core-model/hosts/hosts'
import { invoke } from '../bridge.ts'
import { byName } from '../format/collate.ts'
import { cn } from '../kit/cn.ts'
import { Chip } from '../kit/controls/Chip.tsx'
import { MultiPicker } from '../kit/controls/MultiPicker.tsx'
import { useHostOptions } from '../kit/controls/record-options.ts'
import { SegmentedControl } from '../kit/controls/SegmentedControl.tsx'
import { Select } from '../kit/controls/Select.tsx'
import { Field } from '../kit/forms/Field.tsx'
import { useHostNames } from '../state/host-names.ts'
import { type FleetTargets, fleetHostIds, fleetHosts, hasTooMany, tickedTargets } from './targets.ts'

export interface FleetTargetPickerProps {
  value: FleetTargets
  onChange: (targets: FleetTargets) => void
  hosts: readonly Host[]
  tags: readonly Tag[]
  /** The help for the list of hosts. */
  help: HelpId
}

/** How many of the chosen hosts are named. */
const NAMED_MAX = 5

export function FleetTargetPicker({ value, onChange, hosts, tags, help }: FleetTargetPickerProps) {
  const { t } = useTranslation('hosts')
  const id = useId()
  // Written only when leaving the tag mode, so that coming back restores the rule. While that mode
  // is on, the current rule is in `value`.
  const [lastRule, setLastRule] = useState<TagRule>({ tagIds: [], match: 'any' })
  // Initially selected hosts come first, where they are visible. Selecting more does not reorder the list.
  const [first] = useState(() => (value.mode === 'hosts' ? value.hostIds : new Set<string>()))
  const nameOf = useHostNames()
  const named = useHostOptions(hosts)
  // A host ticked at the start gives 1 and another 0, so the difference is negative when only `a`
  // was ticked. The sort is stable, which keeps the given order within both groups.
  const options = useMemo(
    () => named.toSorted((a, b) => Number(first.has(b.value)) - Number(first.has(a.value))),
    [named, first],
  )
  // A tag counts as used only if a host of the same vault has it, hence the vault in the key.
  // `filter` returns a new array, so sorting it leaves the `tags` prop untouched.
  const tagsInUse = useMemo(() => {
    const used = new Set(hosts.flatMap(({ vaultId, tagIds }) => tagIds.map((id) => `${vaultId} ${id}`)))
    return tags.filter(({ vaultId, id }) => used.has(`${vaultId} ${id}`)).sort(byName)
  }, [hosts, tags])
  // Memoized so that the picker gets the same array until the value changes.
  const ticked = useMemo(() => (value.mode === 'hosts' ? [...value.hostIds] : []), [value])

  const picked = useMemo(() => fleetHosts(value, hosts, tags), [value, hosts, tags])
  const isByRule = value.mode === 'tags'
  // Without a rule, or with a rule that has no tags, nothing is asked and the list stays empty, so
  // no host is marked as new. The rule is part of the key, so another rule has its own answer.
  const { data: newIds = [] } = useQuery({
    // Asked again after every change of a host, and when the dialog opens: a run makes them known.
    queryKey: ['entities', 'host', 'new', isByRule && value.rule],
    queryFn: isByRule && value.rule.tagIds.length > 0 ? () => invoke('fleet.newHosts', value.rule) : skipToken,
    staleTime: 0,
  })
  // Keeps the label order within both groups. New hosts are all named, and first, while the known
  // ones stop at `NAMED_MAX`: with 2 new and 7 known hosts the text has 2 names, then 5, then "…".
  // The count shown with them is still 9.
  const [added, known] = [true, false].map((isNew) => picked.filter(({ id }) => newIds.includes(id) === isNew))
  const names = [
    ...added!.map((host) => t('fleet.newHost', { host: nameOf(host) })),
    ...known!.slice(0, NAMED_MAX).map(nameOf),
    ...(known!.length > NAMED_MAX ? ['…'] : []),
  ].join(', ')

  // Going to tags replaces the ticks with the last rule. Going to hosts ticks what the rule
  // matches at this moment, so the selection stays the same but no longer follows the tags.
  // Choosing the current mode again must change nothing, or it would overwrite the choice.
  function switchTo(mode: FleetTargets['mode']): void {
    if (mode === value.mode) return
    if (value.mode === 'hosts') return onChange({ mode: 'tags', rule: lastRule })
    setLastRule(value.rule)
    onChange(tickedTargets(fleetHostIds(value, hosts, tags)))
  }

  return (
    <div className="flex flex-col gap-3">
      {(tagsInUse.length > 0 || value.mode === 'tags') && (
        <SegmentedControl
          aria-label={t('fleet.targets')}
          value={value.mode}
          options={[
            { value: 'hosts', label: t('fleet.pickHosts') },
            { value: 'tags', label: t('fleet.byTagRule') },
          ]}
          onChange={switchTo}
        />
      )}
      {/* Also names those that a search has hidden from the list. */}
      <p role="status" className={cn('text-sm text-muted', newIds.length > 0 ? 'wrap-anywhere' : 'truncate')}>
        {picked.length > 0
          ? t(isByRule ? 'fleet.ruleNow' : 'fleet.picked', { count: picked.length, hosts: names })
          : t(isByRule ? 'fleet.ruleNone' : 'fleet.pickedNone')}
      </p>
      {value.mode === 'hosts' ? (
        <Field
          label={t('fleet.hosts')}
          htmlFor={id}
          help={help}
          error={hasTooMany(value) && t('fleet.tooMany', { max: FLEET_HOSTS_MAX })}
        >
          <MultiPicker
            id={id}
            aria-label={t('fleet.hosts')}
            searchLabel={t('toolbar.search')}
            options={options}
            values={ticked}
            onValuesChange={(hostIds) => onChange(tickedTargets(hostIds))}
          />
        </Field>
      ) : (
        <RuleField rule={value.rule} tags={tagsInUse} onChange={(rule) => onChange({ mode: 'tags', rule })} />
      )}
    </div>
  )
}

interface RuleFieldProps extends Pick<FleetTargetPickerProps, 'tags'> {
  rule: TagRule
  onChange: (rule: TagRule) => void
}

/**
 * Edits a rule without holding any state: each change passes on a copy of the rule with one part
 * replaced.
 */
function RuleField({ rule, tags, onChange }: RuleFieldProps) {
  const { t } = useTranslation('hosts')
  const id = useId()
  // Removes the tag if the rule has it, else appends it. With tags a and b, toggling a gives b
  // alone, and toggling it again gives b, a. The array is always a new one, because the rule
  // belongs to the parent.
  function toggle(tagId: string): void {
    const { tagIds } = rule
    onChange({ ...rule, tagIds: tagIds.includes(tagId) ? tagIds.filter((id) => id !== tagId) : [...tagIds, tagId] })
  }

  return (
    <Field label={t('fleet.tagRule')} htmlFor={id} help="fleet.tagRule">
      <Select
        id={id}
        className="w-64"
        value={rule.match}
        options={[
          { value: 'any', label: t('fleet.matchAny') },
          { value: 'all', label: t('fleet.matchAll') },
        ]}
        onValueChange={(match) => onChange({ ...rule, match })}
      />
      <div className="flex max-h-36 flex-wrap gap-1.5 overflow-y-auto rounded-md border p-2">
        {tags.map((tag) => (
          <Chip key={tag.id} selected={rule.tagIds.includes(tag.id)} onClick={() => toggle(tag.id)}>
            {tag.name}
          </Chip>
        ))}
      </div>
    </Field>
  )
}
