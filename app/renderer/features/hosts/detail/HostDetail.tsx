/*
 * Draws the detail beside the host list: one host, a panel for several selected ones, or a
 * placeholder. For one host, the connection settings are resolved in the window, or by the main
 * process while the window still lacks keys and identities. Each resolved value brings its source
 * along, which the text helpers at the end turn into wording such as a port that comes from a
 * group. References to missing records are asked for separately, and each becomes a warning with a
 * button that opens the record holding the reference.
 */
import type { TFunction } from 'i18next'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import type { Host } from '#core-model/hosts/hosts'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { type Resolved, type ValueSource, holderOf } from '#core-model/hosts/resolve-host'
import { opensTelnet } from '#core-model/hosts/route'
import { findIn } from '#core-model/records/vault-records'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { DottedName } from '../../../kit/display/DottedName.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { VaultBadge } from '../../../kit/display/VaultBadge.tsx'
import { CopyIcon, FolderIcon, type Icon, KeychainIcon, MoreIcon, PromptIcon, TrashIcon } from '../../../kit/icons.tsx'
import { type ActionEntry, orderMenuEntries } from '../../../kit/layers/menu-entries.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { DetailFrame } from '../../../kit/screens/DetailFrame.tsx'
import { EmptyDetail } from '../../../kit/screens/EmptyDetail.tsx'
import { useHasRested } from '../../../kit/screens/rested.ts'
import { detailTitleClass, sectionTitleClass } from '../../../kit/styles.ts'
import { isViewOnly, byId } from '../../../state/entities.ts'
import { hostName } from '../../../state/host-names.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'
import { useResolvedHost } from '../../../state/queries.ts'
import { type LinkedHost, linkedHost, shortPath } from '../../../state/ssh-config-link.ts'
import { editHolder } from '../../../workspace/edit-holder.ts'
import { openSftpForHost } from '../../../workspace/open-sftp.ts'
import { usageOf } from '../browser/usage.ts'
import { labelOf } from '../editor/config/fields.ts'
import type { Library } from '../model/browse.ts'
import { groupPath, groupTrail } from '../model/groups.ts'
import { tagNamesOf } from '../model/tags.ts'
import { activate, edit, wakeHost } from '../screen/actions.ts'
import { detailEntries } from '../screen/menus.ts'
import { type Screen, liveStateOf } from '../screen/screen.ts'
import { HostStatusCard } from './HostStatusCard.tsx'
import { PresenceAvatars } from './presence.tsx'
import { SeveralHosts } from './SeveralHosts.tsx'

/**
 * Keyed by the id of a menu entry. An entry that is not listed here gets a button with text only.
 */
const ENTRY_ICONS: Partial<Record<string, Icon>> = {
  duplicate: CopyIcon,
  'move-group': FolderIcon,
  'install-key': KeychainIcon,
  delete: TrashIcon,
}

export function HostDetail({ screen, now }: { screen: Screen; now: number }) {
  const { t } = useTranslation('hosts')
  // The three parts below have conditions of their own: the placeholder needs both no `shown` host
  // and fewer than two selected, so it never stands beside another part.
  const { selected, shown } = screen
  return (
    <div className="@container flex min-h-0 flex-1 flex-col">
      {shown && <OneHost screen={screen} host={shown} now={now} />}
      {selected.length > 1 && <SeveralHosts screen={screen} />}
      {!shown && selected.length < 2 && (
        <EmptyDetail label={t('detail.label')} title={t('detail.none')} description={t('detail.noneHint')} />
      )}
    </div>
  )
}

/**
 * The further actions are drawn twice, and the width of the container set in `HostDetail` shows
 * one of them: a menu in the header if it is narrow, buttons at the bottom if it is wide. Both use
 * the `sm` breakpoint and have to change together, or a width shows both or neither.
 */
function OneHost({ screen, host, now }: { screen: Screen; host: Host; now: number }) {
  const { t } = useTranslation('hosts')
  const live = liveStateOf(screen, host.id)
  // A view-only host has neither the menu nor the action buttons. Its edit button stays and calls
  // the same `edit`, but is labelled as viewing.
  const viewOnly = isViewOnly(screen.vaults, host.vaultId)
  // One list for menu and buttons, so that both offer the same actions. The buttons are split by
  // `danger`, with the dangerous ones below a line that disappears if there are none.
  const entries = detailEntries(screen, host)
  // The status card is keyed by the host: another host gets a new card instead of the state of the
  // previous one.
  return (
    <DetailFrame label={t('detail.label')} onBack={() => screen.set({ isDetailOpen: false })}>
      <div className="flex items-start gap-3">
        <HostGlyph host={host} size="lg" />
        <div className="flex min-w-0 flex-1 flex-col items-start gap-0.5">
          <h2 className={detailTitleClass}>
            <DottedName>{hostName(host)}</DottedName>
          </h2>
          <p className="font-mono text-sm wrap-anywhere text-muted select-text">
            <DottedName>{screen.library.targetOf(host)}</DottedName>
          </p>
          <div className="mt-0.5 flex max-w-full flex-wrap items-center gap-x-2 gap-y-1">
            <StateDot {...usageOf(live, screen.lastUsed.get(host.id), now)} />
            <PresenceAvatars hostId={host.id} />
            <VaultBadge vaultId={host.vaultId} always />
          </div>
        </div>
        {!viewOnly && (
          <Menu
            align="end"
            items={orderMenuEntries(entries)}
            trigger={
              <IconButton label={t('detail.more')} className="@sm:hidden">
                <MoreIcon />
              </IconButton>
            }
          />
        )}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" onClick={() => activate(screen, host)}>
          <PromptIcon />
          {t('menu.connect')}
        </Button>
        <Button onClick={() => openSftpForHost(host)}>{t('menu.sftp')}</Button>
        {host.config.wakeMac && <Button onClick={() => void wakeHost(host)}>{t('menu.wake')}</Button>}
        <Button onClick={() => edit(screen, host)}>{t(viewOnly ? 'menu.view' : 'menu.edit')}</Button>
      </div>
      <HostStatusCard key={host.id} hostId={host.id} target={screen.library.targetOf(host)} live={live} now={now} />
      <HostFacts host={host} library={screen.library} link={screen.link} />
      {!viewOnly && (
        <div className="mt-auto flex flex-col gap-2 @max-sm:hidden">
          <div className="-mx-2 flex flex-wrap">{entries.filter(({ danger }) => !danger).map(entryButton)}</div>
          <div className="border-t pt-2 empty:hidden *:-ml-2">
            {entries.filter(({ danger }) => danger).map(entryButton)}
          </div>
        </div>
      )}
    </DetailFrame>
  )
}

/**
 * Called as a plain function by `map`, not as a component. It therefore sets the key itself and
 * must not use hooks.
 */
function entryButton({ id, label, danger, onSelect }: ActionEntry) {
  // Needs a capital letter, since JSX takes a lowercase name for an HTML tag.
  const Picture = ENTRY_ICONS[id]
  return (
    <Button key={id} variant="text" size="sm" className={danger ? 'px-2! text-danger' : 'px-2!'} onClick={onSelect}>
      {Picture && <Picture className={danger ? 'size-3.5' : 'size-3.5 text-muted'} />}
      {label}
    </Button>
  )
}

/**
 * Lets the helpers below, which are no components and cannot use hooks, take the translation
 * function from their caller.
 */
type Texts = TFunction<'hosts'>

/** The settings that a connection to the host would use, where they come from, and where the host is filed. */
function HostFacts({ host, library, link }: { host: Host; library: Library; link: SshConfigLinkState | undefined }) {
  const { t } = useTranslation('hosts')
  // The main process is asked only until the window has all keys and identities: its answer would draw the detail a
  // second time at every step of the cursor.
  const { keys, resolve, isLoading } = useHostResolver()
  // The host's id is passed only while the window is loading; null afterwards stops the asking.
  const { data: answer, isPending } = useResolvedHost(isLoading ? host.id : null)
  // Both ways give the same shape, so nothing below depends on which one was taken. Undefined
  // until the main process has answered, hence the optional access further down.
  const resolved = useMemo(() => (isLoading ? answer : resolve(host)), [isLoading, answer, resolve, host])
  // `isPending` says something only while the main process is being asked, so it is not looked at
  // once the window resolves by itself. While waiting, sign-in and port show "…" to keep their
  // places.
  const isWaiting = isLoading && isPending
  // Which port applies depends on the resolved settings too, not on the host alone. The fact is
  // left out if the wait is over and there is no port value.
  const port = resolved && (opensTelnet(host, resolved) ? resolved.telnetPort : resolved.sshPort)
  const hosts = byId(library.hosts)
  // Undefined without a key or if the key is not found, which drops the fact.
  const keyLabel = findIn(host.vaultId, keys, resolved?.effectiveKeyId.value)?.label
  // Ids in the order of the connection; without an answer the chain counts as empty and no route
  // shows. For host C, a chain of A, B, C, D is cut to A, B below. If C is not in it, the end of
  // the slice is undefined and the whole chain stays.
  const hops = resolved?.hostChain.value ?? []
  // A jump host that inherits the route through itself connects as far as that.
  const route = hops.slice(0, hops.includes(host.id) ? hops.indexOf(host.id) : undefined)
  // A jump host without a record keeps its place in the route under a substitute text, so that the
  // number and order of hops stay right.
  const hopName = (id: string) => {
    const hop = findIn(host.vaultId, hosts, id)
    return hop ? hostName(hop) : t('editor.chainMissingHost')
  }
  const tagNames = tagNamesOf(host, library.tagsById)
  // The section on the SSH config needs both the link state and an entry for this host in it.
  const linked = linkedHost(link, host.id)
  return (
    <>
      <dl className="grid grid-cols-2 gap-x-4 gap-y-3.5">
        <Fact label={t('detail.system')}>{resolveOs(host)?.label ?? t('list.osUnknown')}</Fact>
        <Fact label={t('detail.signIn')}>{isWaiting ? '…' : signInText(t, resolved?.effectiveUsername)}</Fact>
        {(isWaiting || port?.value) && <Fact label={t('detail.port')}>{port ? portText(t, port) : '…'}</Fact>}
        {keyLabel && <Fact label={t('editor.fields.keyId')}>{keyLabel}</Fact>}
        <Fact label={t('detail.group')}>{groupPath(host.parentGroupId, library.index) ?? t('detail.noGroup')}</Fact>
        {route.length > 0 && (
          <Fact label={t('detail.route')} className="col-span-full">
            {route.map(hopName).join(' → ')}
          </Fact>
        )}
        {tagNames.length > 0 && (
          <Fact label={t('detail.tags')} className="col-span-full">
            <span className="mt-0.5 flex flex-wrap gap-1 overflow-hidden">
              {tagNames.map((name) => (
                <Badge key={name} tone="neutral">
                  {name}
                </Badge>
              ))}
            </span>
          </Fact>
        )}
        {host.notes && (
          <Fact label={t('detail.notes')} className="col-span-full whitespace-pre-wrap">
            {host.notes}
          </Fact>
        )}
      </dl>
      {link && linked && <SshConfigFacts host={linked} file={shortPath(link, linked.file)} />}
      <MissingRecords host={host} library={library} />
    </>
  )
}

/** Only the main process has all the records that a host can refer to. */
function MissingRecords({ host, library }: { host: Host; library: Library }) {
  // The first namespace is the default, so only texts from `common` need a prefix.
  const { t } = useTranslation(['hosts', 'common'])
  // Null until `useHasRested` holds for this host, so that moving quickly through the list does
  // not ask about each host on the way.
  const { data: resolved } = useResolvedHost(useHasRested(host.id) ? host.id : null)
  // Undefined before the answer, which React draws as nothing.
  return resolved?.missingRefs.map((ref) => {
    const { field, id } = ref
    // The missing parent may be that of a group and not of the host. If the host is in group B and
    // B's parent x does not exist, the trail starts with B, whose `parentGroupId` is x: the
    // warning then names B, and its button opens B. A trail without groups gives undefined, and
    // `holderOf` decides.
    const above = groupTrail(host.parentGroupId, library.index)[0]
    const isOfGroup = field === 'parentGroupId' && above?.parentGroupId === id
    const holder = isOfGroup ? { kind: 'group' as const, id: above.id, name: above.name } : holderOf(resolved, ref)
    // A key missing from an identity is called the same as the host's own key field; the source
    // tells the two apart.
    const what =
      field === 'parentGroupId' ? t('detail.group') : i18n.t(labelOf(field === 'identity.keyId' ? 'keyId' : field))
    // Undefined if the host itself holds the reference; the warning then names only what is
    // missing.
    const source = sourceText(t, holder)
    // The key combines field and id, because one id can be missing in several fields.
    return (
      <Notice
        key={`${field} ${id}`}
        tone="warning"
        action={
          <Button size="sm" onClick={() => editHolder(holder, host.id)}>
            {t('common:actions.edit')}
          </Button>
        }
      >
        {t('detail.missing', { what: source ? t('detail.missingFrom', { what, source }) : what })}
      </Notice>
    )
  })
}

function SshConfigFacts({ host, file }: { host: LinkedHost; file: string }) {
  const { t } = useTranslation('hosts')
  const { line, proxyCommand, identityFiles, notes } = host
  // A derived host has a text without file and line. Otherwise `readOnly` picks the wording for an
  // included file. The list of facts hides itself if it has neither a proxy command nor identity
  // files, so it leaves no gap. The reason of each note is part of its translation key, so a new
  // reason needs a text under `sshConfig.reason`.
  return (
    <section aria-label={t('sshConfig.title')} className="flex flex-col gap-3 rounded-lg border p-3 text-sm/5">
      <p className="wrap-anywhere text-muted">
        {host.derived
          ? t('sshConfig.derived')
          : t(host.readOnly ? 'sshConfig.fromInclude' : 'sshConfig.from', { file, line })}
      </p>
      <dl className="flex flex-col gap-3 empty:hidden">
        {proxyCommand && (
          <Fact label={t('sshConfig.proxyCommand')}>
            <code>{proxyCommand}</code>
          </Fact>
        )}
        {identityFiles.length > 0 && (
          <Fact label={t('sshConfig.identityFiles')}>
            <code>{identityFiles.join(', ')}</code>
            {host.identitiesOnly && <p className="text-muted">{t('sshConfig.identitiesOnly')}</p>}
          </Fact>
        )}
      </dl>
      {notes.length > 0 && (
        <div>
          <h3 className={sectionTitleClass}>{t('sshConfig.notUsed')}</h3>
          <ul className="list-disc pl-4 wrap-anywhere text-muted">
            {notes.map((note, at) => (
              <li key={at}>{t(`sshConfig.reason.${note.reason}`, { directive: note.directive, line: note.line })}</li>
            ))}
          </ul>
        </div>
      )}
    </section>
  )
}

function signInText(t: Texts, username: Resolved<string | null> | undefined): string {
  // Covers settings that are not resolved yet as well as a null or empty name. The caller shows
  // "…" while waiting, so this text does not appear too early.
  if (!username?.value) return t('detail.signInNone')
  const source = sourceText(t, username.source)
  return source
    ? t('detail.signInFrom', { user: username.value, source })
    : t('detail.signInOwn', { user: username.value })
}

/**
 * 2222 from a group gives the text with its source; the host's own 2222 gives just "2222".
 */
function portText(t: Texts, port: Resolved<number>): string {
  const source = sourceText(t, port.source)
  return source ? t('detail.portFrom', { port: port.value, source }) : String(port.value)
}

/** Undefined for the host's own values and for defaults. */
function sourceText(t: Texts, { kind, name = '' }: ValueSource): string | undefined {
  // A group or an identity is named in the text, while `personal` has a fixed one. Callers test
  // the result for undefined to pick the wording without a source, so a new kind stays unmentioned
  // until it is added here.
  if (kind === 'group') return t('detail.sourceGroup', { name })
  if (kind === 'identity') return t('detail.sourceIdentity', { name })
  return kind === 'personal' ? t('detail.sourcePersonal') : undefined
}
