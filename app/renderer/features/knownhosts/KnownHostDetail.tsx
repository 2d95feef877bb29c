/*
 * Shows one known host entry in full: its badges and actions, the facts about its key, and the
 * saved hosts linked to it. The linked hosts come from a hook and feed both the title and the list
 * at the bottom. Until they are there, a spinner takes the place of the list.
 */
import { useTranslation } from 'react-i18next'
import type { KnownHost } from '#core-model/hosts/hosts'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { showHost } from '../../frame/show-host.ts'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Fact } from '../../kit/display/Fact.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { UsageList } from '../../kit/display/UsageList.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { Spinner } from '../../kit/icons.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { DetailSection } from '../../kit/screens/DetailSection.tsx'
import { useLinkedHosts } from './entries.ts'
import { HostLinks } from './host-links.ts'
import { EntryBadges } from './KnownHostItem.tsx'
import { entryName, isHashed } from './names.ts'

interface KnownHostDetailProps {
  entry: KnownHost
  links: HostLinks
  /**
   * Adds the notice that the entry can only be viewed. It does not filter the actions, so the
   * caller must pass only those that are allowed.
   */
  readOnly: boolean
  /** The actions of the entry's menu. */
  actions: readonly ActionEntry[]
  onBack: () => void
}

export function KnownHostDetail({ entry, links, readOnly, actions, onBack }: KnownHostDetailProps) {
  const { t } = useTranslation('knownhosts')
  // Undefined means that the hosts are not known yet, while an empty list means that none belongs
  // to the entry. The two must stay apart: the first shows the spinner, the second the text for no
  // saved host.
  const linked = useLinkedHosts(links, entry)
  // Also serves as the label of the frame, and may change once the linked hosts arrive.
  const name = entryName(entry, linked)
  // A hashed entry gets a hint in place of its host pattern, since the hash does not reveal the
  // host name. The comment is left out when empty.
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<EntryBadges entry={entry} />} />
      <DetailActions actions={actions} />
      {readOnly && <ViewOnlyNotice />}
      {isHashed(entry) && <HelpText>{t('detail.hashedHint')}</HelpText>}
      <dl className="grid grid-cols-2 gap-4 *:first:col-span-2">
        <Fact label={t('detail.fingerprint')}>
          <div className="flex flex-col gap-1.5">
            <HelpText>{t('detail.fingerprintHint')}</HelpText>
            <CodeBlock>{entry.fingerprintSha256}</CodeBlock>
          </div>
        </Fact>
        {!isHashed(entry) && (
          <Fact label={t('detail.host')}>
            <span className="font-mono text-sm">{entry.hostPattern}</span>
          </Fact>
        )}
        <Fact label={t('detail.port')}>{entry.port}</Fact>
        <Fact label={t('detail.keyType')}>{entry.keyType}</Fact>
        <Fact label={t('detail.added')}>{formatDate(entry.createdAt, DATE_AND_TIME)}</Fact>
        {entry.comment && <Fact label={t('detail.comment')}>{entry.comment}</Fact>}
      </dl>
      <DetailSection title={t('detail.savedHost')}>
        {linked ? (
          <UsageList
            links={linked}
            label={({ label }) => label}
            onOpen={({ id }) => showHost(id)}
            empty={t('detail.noSavedHost')}
          />
        ) : (
          <Spinner className="text-muted" />
        )}
      </DetailSection>
    </DetailFrame>
  )
}
