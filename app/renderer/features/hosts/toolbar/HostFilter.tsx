/*
 * Lets the user narrow the hosts by tag and shows which tags are in force. The popover and the row
 * of chips both work on `tagIds` in the screen state, and both add or remove a single tag through
 * `toggleTag`. A change is written to the screen and comes back as props, so neither part keeps
 * its own copy of the choice. Only the popover's open state and its search text are local.
 */
import { memo, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { byName } from '../../../format/collate.ts'
import { labelled } from '../../../format/labelled.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Chip } from '../../../kit/controls/Chip.tsx'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { FilterIcon } from '../../../kit/icons.tsx'
import { Popover } from '../../../kit/layers/Popover.tsx'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { tagCounts } from '../model/tags.ts'
import { manageTags } from '../screen/actions.ts'
import { type Screen, useGetScreen } from '../screen/screen.ts'

type FilterProps = Pick<Screen, 'library' | 'tagIds' | 'tagMatch'>

const MATCHES = ['any', 'all'] as const

/**
 * Takes three fields instead of the whole screen, so that `memo` can skip a render when something
 * else on the screen changes. Handlers call `getScreen()` at the moment of the event, since the
 * screen is not among the props.
 */
export const HostFilter = memo(function HostFilter(props: FilterProps) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  const [isOpen, setOpen] = useState(false)
  // Held here and not in `TagChoices`, because the field and the list are siblings. The list gets
  // it trimmed and in lower case, so typing " Prod " looks for "prod".
  const [search, setSearch] = useState('')
  const count = props.tagIds.length

  function manage(): void {
    // Closes the popover first, so that it does not stay open over whatever `manageTags` brings
    // up.
    setOpen(false)
    manageTags(getScreen())
  }

  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      className="flex max-h-(--radix-popper-available-height) w-72 flex-col gap-2 p-2"
      contentProps={{ 'aria-label': t('filter.button') }}
      trigger={
        <Button aria-label={count > 0 ? t('filter.buttonActive', { count }) : undefined}>
          <FilterIcon className="size-3.5 text-muted" />
          {t('filter.button')} {count > 0 && <Badge>{count}</Badge>}
        </Button>
      }
    >
      <div {...helpScope} className="flex items-center gap-1.5 pl-2">
        <h2 className={`${sectionTitleClass} flex-1`}>{t('filter.title')}</h2>
        <InfoTip help="hostFilter.match" label={t('filter.match')} />
        <SegmentedControl
          aria-label={t('filter.match')}
          value={props.tagMatch}
          options={MATCHES.map((value) => ({ value, label: t(`filter.${value}`) }))}
          onChange={(tagMatch) => getScreen().set({ tagMatch })}
        />
      </div>
      {props.library.tags.length > 0 && (
        <SearchField
          aria-label={t('filter.search')}
          placeholder={t('filter.search')}
          value={search}
          onChange={setSearch}
        />
      )}
      <TagChoices {...props} search={search.trim().toLowerCase()} />
      <div className="-mx-2 flex justify-between border-t px-2 pt-2">
        <Button variant="text" size="sm" onClick={manage}>
          {t('filter.manage')}
        </Button>
        <Button variant="text" size="sm" disabled={count === 0} onClick={() => getScreen().set({ tagIds: [] })}>
          {t('filter.clearAll')}
        </Button>
      </div>
    </Popover>
  )
})

export function ActiveFilters({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  // An id without a tag in the library becomes an empty array, which `flatMap` drops. With ids `a`
  // and `x` where only `a` is known, one chip is shown. The order is that of `tagIds`, so a newly
  // chosen tag comes last.
  const active = screen.tagIds.flatMap((id) => screen.library.tagsById.get(id) ?? [])
  // With no known tag the whole row goes, including the button that clears the filter. The any/all
  // label below needs two tags or more, as both modes mean the same for one.
  if (active.length === 0) return null
  return (
    <div role="group" aria-label={t('filter.active')} className="flex w-full flex-wrap items-center gap-1.5">
      {active.length > 1 && (
        <span className="text-sm text-muted">{labelled(t('filter.match'), t(`filter.${screen.tagMatch}`))}</span>
      )}
      {active.map(({ id, name }) => (
        <Chip key={id} selected removeLabel={t('filter.remove', { name })} onRemove={() => toggleTag(screen, id)}>
          {name}
        </Chip>
      ))}
      <Button variant="link" size="sm" onClick={() => screen.set({ tagIds: [] })}>
        {t('filter.clearAll')}
      </Button>
    </div>
  )
}

/**
 * `search` must already be in lower case, since only the tag's name is converted here.
 */
function TagChoices({ library: { hosts, tags }, tagIds, search }: FilterProps & { search: string }) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  // Counted over all hosts of the library, not those that pass the current filter, so the numbers
  // do not move as tags are ticked. A tag that no host has is missing from the map and reads as 0.
  const counts = useMemo(() => tagCounts(hosts), [hosts])
  // `filter` returns a new array, so the in-place `sort` leaves the library's own `tags`
  // untouched. An empty search matches every name.
  const shown = tags.filter(({ name }) => name.toLowerCase().includes(search)).sort(byName)
  // Two different empty cases: the library has no tags at all, or it has some and the search
  // matches none of them.
  if (shown.length === 0)
    return <p className="px-2 py-3 text-muted">{t(tags.length === 0 ? 'filter.none' : 'filter.noMatch')}</p>
  return (
    <ul aria-label={t('filter.title')} className="max-h-64 overflow-y-auto">
      {shown.map(({ id, name }) => (
        <li key={id}>
          <label className="flex h-control-sm items-center gap-2 rounded-sm px-2 hover:bg-hover">
            <Checkbox
              aria-label={t('filter.tagRow', { name, count: counts.get(id) ?? 0 })}
              checked={tagIds.includes(id)}
              onCheckedChange={() => toggleTag(getScreen(), id)}
            />
            <span className="flex-1 truncate">{name}</span>
            <span className="text-sm text-muted tabular-nums">{counts.get(id) ?? 0}</span>
          </label>
        </li>
      ))}
    </ul>
  )
}

/**
 * Removes the tag if it is chosen and appends it if not: `[a, b]` toggled with `b` gives `[a]`,
 * and toggled again gives `[a, b]`. It builds a new array each time, so memoized components that
 * receive `tagIds` see the change.
 */
function toggleTag(screen: Screen, tagId: string): void {
  screen.set(({ tagIds }) => ({
    tagIds: tagIds.includes(tagId) ? tagIds.filter((id) => id !== tagId) : [...tagIds, tagId],
  }))
}
