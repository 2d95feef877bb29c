/*
 * Offers the choice of a package as a filter in two forms, a rail beside the list and a compact
 * combobox. Both take the same props and build their entries with the same hook, so they cannot
 * differ in content. A parent can render both at once: opposite container queries on the `main`
 * container hide one of them at any width. The chosen filter belongs to the parent, which hears of
 * a click through `onChoose`.
 */
import { useTranslation } from 'react-i18next'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Combobox } from '../../kit/controls/Combobox.tsx'
import { FolderIcon } from '../../kit/icons.tsx'
import type { PackageFilter, SnippetPackage } from './rows.ts'

interface PackageListProps {
  packages: readonly SnippetPackage[]
  /**
   * A filter without an entry counts as 0, so empty packages may be left out of the map.
   */
  counts: ReadonlyMap<PackageFilter, number>
  filter: PackageFilter
  onChoose: (filter: PackageFilter) => void
  onManage: () => void
}

/** Shown beside the list if there is room. */
export function PackageRail({ packages, counts, filter, onChoose, onManage }: PackageListProps) {
  const { t } = useTranslation('snippets')
  return (
    <nav aria-label={t('packages.label')} className="flex w-48 shrink-0 flex-col border-r @max-wide/main:hidden">
      <ul className="flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto p-2">
        {usePackageFilters(packages).map(({ value, label }) => (
          <li key={value}>
            <button
              type="button"
              aria-current={value === filter || undefined}
              title={label}
              className={cn(
                'flex h-control w-full items-center gap-2 rounded-md px-2 text-left -outline-offset-2',
                value === filter ? 'bg-pressed font-semibold' : 'hover:bg-hover',
              )}
              onClick={() => onChoose(value)}
            >
              <span className="min-w-0 flex-1 truncate">{label}</span>
              <span className="text-sm font-normal text-muted tabular-nums">{counts.get(value) ?? 0}</span>
            </button>
          </li>
        ))}
      </ul>
      <div className="border-t p-2">
        <Button variant="text" size="sm" align="start" className="w-full text-muted" onClick={onManage}>
          <FolderIcon />
          {t('packages.manage')}
        </Button>
      </div>
    </nav>
  )
}

/** Replaces the rail in a narrow window. */
export function PackagePicker({ packages, counts, filter, onChoose, onManage }: PackageListProps) {
  const { t } = useTranslation('snippets')
  // The combobox takes one text per option, so the count goes into the label: a package `Deploy`
  // with three snippets reads `Deploy (3)`.
  const options = usePackageFilters(packages).map(({ value, label }) => ({
    value,
    label: `${label} (${counts.get(value) ?? 0})`,
  }))
  return (
    <div className="flex items-center gap-1 @wide/main:hidden">
      <Combobox
        aria-label={t('packages.label')}
        className="w-44"
        value={filter}
        options={options}
        onValueChange={onChoose}
      />
      <Button variant="text" onClick={onManage}>
        {t('packages.manage')}
      </Button>
    </div>
  )
}

/**
 * A hook, because it calls `useTranslation`, so it has to run on every render, even where it is
 * called in the middle of the markup. The two fixed filters come first, and the packages keep the
 * order they are given in. Package ids share one set of values with `all` and `none`.
 */
function usePackageFilters(packages: readonly SnippetPackage[]): { value: PackageFilter; label: string }[] {
  const { t } = useTranslation('snippets')
  return [
    { value: 'all', label: t('sidebar.all') },
    { value: 'none', label: t('sidebar.unpackaged') },
    ...packages.map(({ id, name }) => ({ value: id, label: name })),
  ]
}
