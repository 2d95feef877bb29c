import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { hostTarget } from '../../../format/host-display.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { DottedName } from '../../../kit/display/DottedName.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { CopyIcon, FolderIcon, type Icon, KeychainIcon, MoreIcon, PromptIcon, TrashIcon } from '../../../kit/icons.tsx'
import { type ActionEntry, orderMenuEntries } from '../../../kit/layers/menu-entries.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { DetailFrame } from '../../../kit/screens/DetailFrame.tsx'
import { EmptyDetail } from '../../../kit/screens/EmptyDetail.tsx'
import { detailTitleClass } from '../../../kit/styles.ts'
import { isViewOnly } from '../../../state/entities.ts'
import { openSftpForHost } from '../../../workspace/open-sftp.ts'
import { usageOf } from '../browser/usage.ts'
import { activate, edit, wakeHost } from '../screen/actions.ts'
import { detailEntries } from '../screen/menus.ts'
import type { Screen } from '../screen/screen.ts'
import { HostFacts } from './HostFacts.tsx'
import { HostStatusCard } from './HostStatusCard.tsx'
import { PresenceAvatars } from './PresenceAvatars.tsx'

const ENTRY_ICONS: Partial<Record<string, Icon>> = {
  duplicate: CopyIcon,
  'move-group': FolderIcon,
  'install-key': KeychainIcon,
  delete: TrashIcon,
}

export function HostDetail({ screen, now }: { screen: Screen; now: number }) {
  const { t } = useTranslation('hosts')
  const { selected } = screen
  const count = selected.length
  return (
    <div className="@container flex min-h-0 flex-1 flex-col">
      {count === 1 ? (
        <OneHost screen={screen} host={selected[0]!} now={now} />
      ) : (
        <EmptyDetail
          label={t('detail.label')}
          title={count === 0 ? t('detail.none') : t('detail.multi', { count })}
          description={t(count === 0 ? 'detail.noneHint' : 'detail.multiHint')}
        />
      )}
    </div>
  )
}

function OneHost({ screen, host, now }: { screen: Screen; host: Host; now: number }) {
  const { t } = useTranslation('hosts')
  const live = screen.live.get(host.id)?.state
  const viewOnly = isViewOnly(screen.vaults, host.vaultId)
  const entries = detailEntries(screen, host)
  return (
    <DetailFrame label={t('detail.label')} onBack={() => screen.set({ isDetailOpen: false })}>
      <div className="flex items-start gap-3">
        <HostGlyph host={host} size="lg" />
        <div className="flex min-w-0 flex-1 flex-col items-start gap-0.5">
          <h2 className={detailTitleClass}>
            <DottedName>{host.label}</DottedName>
          </h2>
          <p className="font-mono text-sm wrap-anywhere text-muted select-text">{hostTarget(host)}</p>
          <div className="mt-0.5 flex max-w-full items-center gap-2">
            <StateDot {...usageOf(live, screen.lastUsed.get(host.id), now)} />
            <PresenceAvatars hostId={host.id} />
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
      <HostStatusCard key={host.id} hostId={host.id} live={live} now={now} />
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

function entryButton({ id, label, danger, onSelect }: ActionEntry) {
  const Picture = ENTRY_ICONS[id]
  return (
    <Button key={id} variant="text" size="sm" className={danger ? 'px-2! text-danger' : 'px-2!'} onClick={onSelect}>
      {Picture && <Picture className={danger ? 'size-3.5' : 'size-3.5 text-muted'} />}
      {label}
    </Button>
  )
}
