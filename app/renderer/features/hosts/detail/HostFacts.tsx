/*
 * Shows what is known about one host as a list of labelled facts, drawn from data that arrives at
 * different times. The host record, the library and the config link are passed in and render at
 * once, while the sign-in name and port wait for the `hosts.resolve` query. Each resolved value
 * carries its source, which the text helpers turn into a phrase naming the group or identity
 * behind it. A host that is linked to an SSH config file gets a second box with what was read
 * there.
 */
import { useQuery } from '@tanstack/react-query'
import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import type { Host } from '#core-model/hosts/hosts'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import type { Resolved, ValueSource } from '#core-model/hosts/resolve-host'
import { invoke } from '../../../bridge.ts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { type LinkedHost, linkedHost, shortPath } from '../../../state/ssh-config-link.ts'
import type { Library } from '../model/browse.ts'
import { groupPath } from '../model/groups.ts'
import { tagNamesOf } from '../model/tags.ts'

type Texts = TFunction<'hosts'>

/** The settings that a connection to the host would use, where they come from, and where the host is filed. */
export function HostFacts({
  host,
  library,
  link,
}: {
  host: Host
  library: Library
  link: SshConfigLinkState | undefined
}) {
  const { t } = useTranslation('hosts')
  // Keyed by the host id alone, so an edit to the host or its groups reaches this panel only when
  // the key is refetched or invalidated. Both resolved facts show '…' while pending, and the port
  // row is dropped if the answer has no port.
  const { data: resolved, isPending } = useQuery({
    queryKey: ['hosts.resolve', host.id],
    queryFn: () => invoke('hosts.resolve', { hostId: host.id }),
  })
  const tagNames = tagNamesOf(host, library.tagsById)
  // The box at the bottom needs both the link and this match, since the link also shortens the
  // file path.
  const linked = linkedHost(link, host.id)
  return (
    <>
      <dl className="grid grid-cols-2 gap-x-4 gap-y-3.5">
        <Fact label={t('detail.system')}>{resolveOs(host)?.label ?? t('list.osUnknown')}</Fact>
        <Fact label={t('detail.signIn')}>{isPending ? '…' : signInText(t, resolved?.effectiveUsername)}</Fact>
        {(isPending || resolved?.sshPort.value) && (
          <Fact label={t('detail.port')}>{resolved ? portText(t, resolved.sshPort) : '…'}</Fact>
        )}
        <Fact label={t('detail.group')}>{groupPath(host.parentGroupId, library.index) ?? t('detail.noGroup')}</Fact>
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
      {resolved && resolved.missingRefs.length > 0 && <Notice tone="warning">{t('detail.missingRefs')}</Notice>}
    </>
  )
}

/**
 * The origin line has three forms. `derived` wins and names no file; otherwise `readOnly` picks
 * the include text and the rest get the plain one, both with file and line. With neither a proxy
 * command nor identity files the list has no children, and `empty:hidden` removes it together with
 * its gap.
 */
function SshConfigFacts({ host, file }: { host: LinkedHost; file: string }) {
  const { t } = useTranslation('hosts')
  // These `notes` are the directives that were not used, each with a reason, and not the free text
  // in the `notes` of a `Host`.
  const { line, proxyCommand, identityFiles, notes } = host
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
  // One test covers an unanswered query, a null name and an empty one.
  if (!username?.value) return t('detail.signInNone')
  const source = sourceText(t, username.source)
  return source
    ? t('detail.signInFrom', { user: username.value, source })
    : t('detail.signInOwn', { user: username.value })
}

function portText(t: Texts, port: Resolved<number>): string {
  // Port 22 set on the host itself reads "22"; 2222 from a group goes through `portFrom`, which
  // adds the group's name.
  const source = sourceText(t, port.source)
  return source ? t('detail.portFrom', { port: port.value, source }) : String(port.value)
}

/** Undefined for the host's own values and for defaults. */
function sourceText(t: Texts, { kind, name = '' }: ValueSource): string | undefined {
  if (kind === 'group') return t('detail.sourceGroup', { name })
  if (kind === 'identity') return t('detail.sourceIdentity', { name })
  // Any kind without a branch ends as undefined, so a newly added source would read like the
  // host's own value until it is handled here.
  return kind === 'personal' ? t('detail.sourcePersonal') : undefined
}
