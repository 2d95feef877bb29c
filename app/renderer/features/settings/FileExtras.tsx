/*
 * Lists the extras of a file with a checkbox for each, and keeps no state of its own: the ticked
 * ids come in as allowed, and each change goes out as a complete new list through onChange. For
 * each row, what gives the main line and details the smaller one below it, both chosen by the kind
 * or the fields of the extra. Text from the file is shown as it is where there is no translation
 * for it.
 */
import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import type { FileExtra } from '#core-model/records/file-extras'
import { readableAddress } from '#core-model/text/shown-name'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { VirtualList } from '../../kit/screens/VirtualList.tsx'
import { type LabelKey, SETTING_LABELS } from './tables.ts'

interface FileExtrasProps {
  /**
   * The ids must be unique within the list, since a tick is remembered by id alone.
   */
  extras: readonly FileExtra[]
  /** The ids of those that are ticked. None at first: somebody else may have made the file. */
  allowed: readonly string[]
  onChange: (allowed: string[]) => void
}

/** Asks for each thing that a file would do beyond adding records. Nothing if there is none. */
export function FileExtras({ extras, allowed, onChange }: FileExtrasProps) {
  const { t } = useTranslation(['settings', 'knownhosts'])
  if (extras.length === 0) return null
  // With three extras of which two are ticked this is false, so the button ticks all three;
  // pressed again, it clears them.
  const isAll = extras.every(({ id }) => allowed.includes(id))
  // Makes a new array each time and leaves allowed as it was, because that belongs to the parent.
  // New ids go to the end, so the order is that of ticking and not that of the list.
  const ticked = (id: string, isTicked: boolean) =>
    isTicked ? [...allowed, id] : allowed.filter((other) => other !== id)
  // The button for all of them appears from three extras on; one or two are as quickly ticked by
  // hand.
  return (
    <section aria-label={t('extras.title')} className="flex flex-col gap-1.5">
      <div className="flex items-end justify-between gap-3">
        <div>
          <h3 className="text-sm font-medium">{t('extras.title')}</h3>
          <p className="text-sm text-muted">{t('extras.hint')}</p>
        </div>
        {extras.length > 2 && (
          <Button variant="text" size="sm" onClick={() => onChange(isAll ? [] : extras.map(({ id }) => id))}>
            {t(isAll ? 'extras.none' : 'extras.all')}
          </Button>
        )}
      </div>
      <VirtualList
        role="list"
        aria-label={t('extras.title')}
        tabIndex={0}
        items={extras}
        estimateSize={52}
        inset={2}
        className="h-auto max-h-64 rounded-lg border"
        renderItem={(extra) => (
          <div role="listitem" className="px-3 py-1.5">
            <Checkbox
              label={
                <span className="flex flex-col wrap-anywhere">
                  {what(t, extra)}
                  <span className={cn('text-sm text-muted', 'fingerprint' in extra && 'font-mono')}>
                    {details(t, extra)}
                  </span>
                </span>
              }
              checked={allowed.includes(extra.id)}
              onCheckedChange={(isTicked) => onChange(ticked(extra.id, isTicked))}
            />
          </div>
        )}
      />
    </section>
  )
}

type T = TFunction<['settings', 'knownhosts']>

function what(t: T, extra: FileExtra): string {
  switch (extra.kind) {
    case 'setting': {
      // The name comes from the file, so it is looked up in a Map of the table's own entries.
      // Indexing the object directly would also find inherited members for a name such as
      // "constructor". A setting without a label is shown by its raw name.
      const label = new Map<string, LabelKey>(Object.entries(SETTING_LABELS)).get(extra.name)
      return t('extras.setting', { name: label ? t(label) : extra.name })
    }
    // A host that starts with | is a hashed entry of a known hosts file, from which no name can be
    // read, so a fixed text stands in for it.
    case 'hostKey':
    case 'newHostKey':
    case 'authority':
      return t(`extras.${extra.kind}`, {
        host: extra.host.startsWith('|') ? t('knownhosts:list.hashed') : readableAddress(extra.host),
      })
    case 'agentForwarding':
    case 'tag':
    case 'group':
      return t(`extras.${extra.kind}`, { name: extra.name })
    case 'commands':
    case 'replacements':
      return t(`extras.${extra.kind}`, { count: extra.count })
    // The remaining kinds have a text that needs neither a name nor a count.
    default:
      return t(`extras.${extra.kind}`)
  }
}

/**
 * The order of the checks matters: addresses come before a fingerprint, so an extra with both
 * shows its addresses. After the check for the kind, only settings are left.
 */
function details(t: T, extra: FileExtra): string {
  if ('addresses' in extra) return extra.addresses.map(readableAddress).join(', ')
  if (extra.kind === 'replacements') return extra.names.join(', ')
  if ('fingerprint' in extra) return extra.fingerprint
  if (extra.kind !== 'setting') return ''
  const { name, value } = extra
  // Only off and auth-key are recognised. Any other value is described as all keys, the widest
  // choice, so an unknown value is not made to look smaller than it may be.
  if (name === 'ssh.agentForwarding')
    return t(
      value === 'off'
        ? 'ssh.agentForwardingOff'
        : value === 'auth-key'
          ? 'ssh.agentForwardingAuthKey'
          : 'ssh.agentForwardingAllKeys',
    )
  if (typeof value === 'boolean') return t(value ? 'summary.on' : 'summary.off')
  // The number 0 is shown as "0". Lists, objects and null have no short form, so the line stays
  // empty and the name alone is shown.
  return typeof value === 'string' || typeof value === 'number' ? `${value}` : ''
}
