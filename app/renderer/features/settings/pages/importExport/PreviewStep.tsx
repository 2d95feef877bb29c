/*
 * Shows what an import would do and collects the answers that the commit needs. Conflicts name
 * their vault, so the chosen vault decides which hosts count as new, which as already saved, and
 * whether key files start ticked. Only given answers are stored: an answer for one host wins over
 * the one for its list, and that over the default. Nothing is written here; commit gathers the
 * answers and hands them to the parent, which also runs the previews and owns the vault choice.
 */
import { type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImportPreviewView } from '#contract/ipc/views/data'
import type { HelpId } from '#core-model/help/field-help'
import { isSharedVault } from '#core-model/records/approvals'
import type { ConflictChoice, ImportChoices } from '#core-model/records/import-records'
import { isEditable } from '#core-model/records/rights'
import { readableAddress } from '#core-model/text/shown-name'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { VirtualList } from '../../../../kit/screens/VirtualList.tsx'
import { useVaults } from '../../../../state/entities.ts'
import { FileExtras } from '../../FileExtras.tsx'
import { HostNames } from '../../HostNames.tsx'
import { Warnings } from '../../Warnings.tsx'

type Conflict = ImportPreviewView['conflicts'][number]
type DraftHost = NonNullable<ImportPreviewView['draft']['hosts']>[number]

const CONFLICT_CHOICES = ['skip', 'replace', 'duplicate'] as const
/** Each host that lies elsewhere is replaced only on its own: it may be another customer's. */
const CHOICES_ELSEWHERE = ['skip', 'duplicate'] as const

interface PreviewStepProps {
  preview: ImportPreviewView
  /** Undefined until the person chooses: the default is the first writable vault. */
  targetVaultId: string | undefined
  busy: boolean
  canCancel: boolean
  failure: ReactNode
  onTargetVault: (id: string) => void
  /**
   * Leads to a new preview and so, on success, to a newly mounted PreviewStep without the answers
   * given in this one.
   */
  onAllow: (files: string[]) => void
  onCommit: (choices: ImportChoices) => void
  onCancel: () => void
}

export function PreviewStep(props: PreviewStepProps) {
  const { preview, targetVaultId, busy, canCancel, failure, onTargetVault, onAllow, onCommit, onCancel } = props
  const { draft, extras, outsideFiles = [], knownHostKeys = 0 } = preview
  const { t } = useTranslation(['settings', 'common'])
  const id = useId()
  // Empty until the vaults have arrived. There is then no target vault, and the import button is
  // disabled.
  const vaults = useVaults().data ?? []
  const writable = vaults.filter(isEditable)
  // A chosen vault that is not, or no longer, writable gives way to the first writable one.
  const vault = writable.find((candidate) => candidate.id === targetVaultId) ?? writable[0]
  const isShared = isSharedVault(vault)
  // A host that is saved only in another vault is a new host for this one, so the lists change
  // with the vault.
  const conflicts = preview.conflicts.filter(({ vaultId }) => vaultId === vault?.id)
  const [choiceForAll, setChoiceForAll] = useState<ConflictChoice>('skip')
  // Undefined keeps the preset of each host, which differs between moved hosts and others.
  const [choiceElsewhere, setChoiceElsewhere] = useState<ConflictChoice>()
  // By draft id. An answer given to a single host outlasts a later answer for its whole list.
  const [exceptions, setExceptions] = useState<Record<string, ConflictChoice>>({})
  // Holds only the files that the person clicked. The others follow the vault, also when it
  // changes later.
  const [touchedKeys, setTouchedKeys] = useState(new Map<string, boolean>())
  const [allowed, setAllowed] = useState<string[]>([])
  const choiceOf = (conflict: Conflict) => {
    const { draftId, isLinked, isElsewhere } = conflict
    // This branch does not read choiceForAll, so "Replace" for the other list cannot reach a host
    // elsewhere. Without an answer, a host elsewhere is duplicated, or skipped if it was moved.
    if (isElsewhere) return exceptions[draftId] ?? choiceElsewhere ?? presetOf(conflict)
    // "Replace" for all means "Skip" for a linked host, while "Duplicate" for all applies to it as
    // given.
    return exceptions[draftId] ?? (choiceForAll === 'replace' && isLinked ? 'skip' : choiceForAll)
  }
  // For a shared vault a key file needs an explicit tick; otherwise it starts ticked.
  const isTicked = (path: string) => touchedKeys.get(path) ?? !isShared
  // The draft has an entry for each host with a key file, but the person decides once for each file.
  const keyFiles = useMemo(() => [...new Set(draft.keysToParse.map(({ path }) => path))], [draft])

  const hosts = useMemo(() => new Map(draft.hosts?.map((host) => [host.draftId, host])), [draft])
  const newHosts = useMemo(() => {
    // Hosts with a conflict in this vault get a question further down, so they are taken out of
    // the new ones.
    const known = new Set(conflicts.map(({ draftId }) => draftId))
    return withGroups(
      [...hosts.values()].filter(({ draftId }) => !known.has(draftId)),
      draft,
    )
  }, [draft, hosts, conflicts])
  // Each conflict is in exactly one of these two lists, and each list has its own question.
  const elsewhere = conflicts.filter(({ isElsewhere }) => isElsewhere)
  const present = conflicts.filter(({ isElsewhere }) => !isElsewhere)
  const nameOf = ({ draftId, groups }: Conflict) => {
    const { label = '', address = '' } = hosts.get(draftId) ?? {}
    return [...new Set([label, readableAddress(address), groups.join(' › ')])].filter(Boolean).join(' · ')
  }

  // Gets the focus, because the button that led here is gone.
  const summary = useRef<HTMLParagraphElement>(null)
  // Runs once for each mount. A paragraph can take the focus only because of its tabIndex.
  useEffect(() => summary.current?.focus(), [])

  // With no hosts in the draft, the button needs a ticked extra or more known host keys than
  // extras: 5 keys and 2 extras enable it, while 2 and 2 do not until an extra is ticked.
  const isNothing = draft.stats.hosts === 0 && extras.length >= knownHostKeys && allowed.length === 0

  // Only conflicts of the chosen vault are answered. Key files are ticked by path but sent by
  // draft id, so two hosts that share a file get the same value.
  function commit() {
    if (!vault) return
    onCommit({
      targetVaultId: vault.id,
      perConflict: Object.fromEntries(
        conflicts.flatMap((conflict) => {
          const choice = choiceOf(conflict)
          // Only answers that differ from the preset are sent, so a host without an entry must get
          // what presetOf says. A host elsewhere that stays at "duplicate" has no entry; set to
          // "skip", it has one.
          return choice === presetOf(conflict) ? [] : [[conflict.draftId, choice]]
        }),
      ),
      extras: allowed,
      keys: Object.fromEntries(draft.keysToParse.map(({ draftId, path }) => [draftId, isTicked(path)])),
    })
  }

  // Serves both conflict lists. A choice made here becomes an exception even if it equals the
  // answer for the list, and from then on the host no longer follows that answer.
  const renderConflict = (conflict: Conflict) => (
    <>
      <Code>{nameOf(conflict)}</Code>
      <ConflictSelect
        label={nameOf(conflict)}
        isLinked={conflict.isLinked}
        value={choiceOf(conflict)}
        onChange={(choice) => setExceptions({ ...exceptions, [conflict.draftId]: choice })}
      />
    </>
  )

  // The vault select lists all vaults but disables those that are not writable. A question for a
  // whole list appears only from two hosts on; for hosts elsewhere it shows the first host's
  // preset until it is answered.
  return (
    <>
      <p ref={summary} tabIndex={-1} className="font-medium outline-none">
        {draft.source === 'known_hosts'
          ? t('importExport.previewKnownHosts', { count: knownHostKeys, skipped: draft.stats.skipped })
          : t('importExport.previewSummary', {
              hosts: t('backups.hosts', { count: draft.stats.hosts }),
              groups: t('importExport.groups', { count: draft.stats.groups }),
              rules: t('importExport.rules', { count: draft.stats.rules }),
              skipped: draft.stats.skipped,
            })}
      </p>
      <Field label={t('importExport.targetVault')} htmlFor={id} help="import.targetVault">
        <Select
          id={id}
          className="w-72 max-w-full"
          options={vaults.map((each) => ({ value: each.id, label: each.name, disabled: !writable.includes(each) }))}
          value={vault?.id}
          onValueChange={onTargetVault}
        />
      </Field>
      <HostNames hosts={newHosts} />
      <Warnings label={t('importExport.warnings')} warnings={draft.warnings} />
      <Listing
        title={t('importExport.elsewhere', { count: elsewhere.length })}
        help="import.conflict"
        hint={t('importExport.elsewhereHint')}
        question={
          elsewhere.length > 1 && (
            <ConflictSelect
              label={t('importExport.elsewhere', { count: elsewhere.length })}
              choices={CHOICES_ELSEWHERE}
              value={choiceElsewhere ?? presetOf(elsewhere[0]!)}
              onChange={setChoiceElsewhere}
            />
          )
        }
        items={elsewhere}
      >
        {renderConflict}
      </Listing>
      <Listing
        title={t('importExport.conflicts', { count: present.length })}
        help="import.conflict"
        hint={present.length > 1 ? t('importExport.conflictsHint') : undefined}
        question={
          present.length > 1 && (
            <ConflictSelect
              label={t('importExport.conflicts', { count: present.length })}
              value={choiceForAll}
              onChange={setChoiceForAll}
            />
          )
        }
        items={present}
      >
        {renderConflict}
      </Listing>
      <Listing
        title={t('importExport.outsideTitle')}
        hint={t('importExport.outsideHint')}
        items={outsideFiles}
        action={
          <Button size="sm" className="self-start" disabled={busy} onClick={() => onAllow(outsideFiles)}>
            {t('importExport.outsideRead')}
          </Button>
        }
      >
        {(path) => <Code>{path}</Code>}
      </Listing>
      <Listing
        title={t('importExport.keysTitle')}
        help="import.keyFiles"
        hint={t(isShared ? 'importExport.keysSharedHint' : 'importExport.keysHint')}
        items={keyFiles}
      >
        {(path) => (
          <Checkbox
            label={<Code>{path}</Code>}
            checked={isTicked(path)}
            onCheckedChange={(ticked) => setTouchedKeys(new Map(touchedKeys).set(path, ticked))}
          />
        )}
      </Listing>
      <FileExtras extras={extras} allowed={allowed} onChange={setAllowed} />
      {failure}
      <div className="flex gap-2">
        <Button variant="primary" busy={busy} disabled={!vault || isNothing} onClick={commit}>
          {t('importExport.commit')}
        </Button>
        <Button disabled={!canCancel} onClick={onCancel}>
          {t('common:actions.cancel')}
        </Button>
      </div>
    </>
  )
}

/** What becomes of it without a choice. */
const presetOf = ({ isElsewhere, isMoved }: Conflict): ConflictChoice =>
  isElsewhere && !isMoved ? 'duplicate' : 'skip'

/** The hosts with the path of the group that each will be in. */
function withGroups(hosts: readonly DraftHost[], { groups = [] }: ImportPreviewView['draft']) {
  const byId = new Map(groups.map((group) => [group.draftId, group]))
  // Climbs from a group to its topmost parent and ends where no group has the id. South inside
  // Customers gives "Customers › South"; a host outside any group gets an empty path.
  const pathOf = (draftId: string | null = null): string[] => {
    const group = byId.get(draftId ?? '')
    return group ? [...pathOf(group.parentDraftId), group.name] : []
  }
  return hosts.map((host) => ({ ...host, group: pathOf(host.parentDraftId).join(' › ') }))
}

interface ConflictSelectProps {
  label: string
  /**
   * Defaults to all three choices. The question for the hosts elsewhere passes a list without
   * "Replace".
   */
  choices?: readonly ConflictChoice[]
  /**
   * Disables "Replace" for a single host. The question for a whole list leaves it out, because
   * choiceOf deals with linked hosts one by one.
   */
  isLinked?: boolean | undefined
  value: ConflictChoice
  onChange: (choice: ConflictChoice) => void
}

function ConflictSelect({ label, choices = CONFLICT_CHOICES, isLinked, value, onChange }: ConflictSelectProps) {
  const { t } = useTranslation('settings')
  return (
    <Select
      aria-label={label}
      className="h-control-sm w-32 shrink-0 text-sm"
      options={choices.map((choice) => ({
        value: choice,
        label: t(`importExport.${choice}`),
        disabled: choice === 'replace' && isLinked,
      }))}
      value={value}
      onValueChange={onChange}
    />
  )
}

interface ListingProps<Item> {
  title: string
  help?: HelpId
  hint?: string | undefined
  /** Asked once for all items. */
  question?: ReactNode
  action?: ReactNode
  items: Item[]
  /**
   * Called by the virtual list for the rows it renders, so it must not count on running for each
   * item.
   */
  children: (item: Item) => ReactNode
}

/** Renders nothing without items. Each of 20,000 hosts may have one. */
function Listing<Item>({ title, help, hint, question, action, items, children }: ListingProps<Item>) {
  if (items.length === 0) return null
  // The help scope is added only with a help id; spreading undefined adds nothing.
  return (
    <section className="flex flex-col gap-1.5" {...(help && helpScope)}>
      <div className="flex items-center gap-1 text-sm font-medium">
        <h3>{title}</h3>
        {help && <InfoTip help={help} />}
        {question && <div className="ml-auto pr-1">{question}</div>}
      </div>
      {hint && <p className="text-sm text-muted">{hint}</p>}
      <VirtualList
        role="list"
        aria-label={title}
        tabIndex={0}
        items={items}
        estimateSize={32}
        inset={2}
        className="h-auto max-h-64 rounded-lg border"
        renderItem={(item) => (
          <div role="listitem" className="flex min-h-8 items-center justify-between gap-3 py-0.5 pr-1 pl-3">
            {children(item)}
          </div>
        )}
      />
      {action}
    </section>
  )
}

/**
 * A long path may have no space to break at: wrap-anywhere breaks it inside, and min-w-0 lets it
 * shrink beside a control in the same row.
 */
function Code({ children }: { children: string }) {
  return <span className="min-w-0 font-mono text-sm wrap-anywhere">{children}</span>
}
