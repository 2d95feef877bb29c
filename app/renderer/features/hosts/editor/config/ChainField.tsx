/*
 * Edits the chain of hosts that a connection goes through, as an own value that replaces the
 * inherited one. Without an own chain there is just a button that starts an empty one; after that,
 * hops can be added, moved and removed. Each edit travels as a complete new array through set from
 * useConfigField, and the next render shows it.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { byLabel } from '../../../../format/collate.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { IconButton } from '../../../../kit/controls/IconButton.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { ChevronIcon, CloseIcon } from '../../../../kit/icons.tsx'
import { useConfigEdit, useConfigField } from './context.ts'
import { hopName } from './hints.ts'

/**
 * Caps adding only; a stored chain that is longer stays visible and editable.
 */
const MAX_HOPS = 8

/**
 * Tests for an array, not for its length: [] is an own chain without hops and shows the text for a
 * direct connection, while undefined leaves the button.
 */
export function ChainField() {
  const { t } = useTranslation('hosts')
  const { own: chain, set, frame } = useConfigField('hostChain')
  return (
    <Field {...frame}>
      {chain ? (
        <Hops chain={chain} onChange={set} />
      ) : (
        <Button size="sm" className="self-start" onClick={() => set([])}>
          {t('editor.addOverride')}
        </Button>
      )}
    </Field>
  )
}

function Hops({ chain, onChange }: { chain: string[]; onChange: (chain: string[]) => void }) {
  const { t } = useTranslation('hosts')
  const { records, id: ownId } = useConfigEdit()
  const { hosts } = records
  // The sort works in place, but on the array that map has just made, so the records keep their
  // order.
  const sorted = useMemo(
    () => [...hosts.values()].map(({ id, label }) => ({ value: id, label })).sort(byLabel),
    [hosts],
  )
  // The edited host and the hosts already chosen are not offered, which keeps self-references and
  // duplicates from being added here.
  const candidates = useMemo(
    () => sorted.filter(({ value }) => value !== ownId && !chain.includes(value)),
    [sorted, ownId, chain],
  )
  // `to` counts after the removal: with [a, b, c], move(0, 1) goes through [b, c] to [b, a, c].
  // The disabled buttons at both ends keep the indexes in range.
  const move = (from: number, to: number) => onChange(chain.toSpliced(from, 1).toSpliced(to, 0, chain[from]!))

  return (
    <>
      {chain.length === 0 ? (
        <HelpText>{t('editor.chainDirect')}</HelpText>
      ) : (
        <ol className="divide-y rounded-md border bg-surface">
          {chain.map((hop, index) => {
            // Named through the records, not the picker's options. The key below falls back to the
            // index for a repeated hop, since React needs unique keys.
            const label = hopName(t, hop, records)
            return (
              <li key={chain.indexOf(hop) === index ? hop : index} className="flex items-center gap-1 py-1 pr-1 pl-2.5">
                <span className="w-4 text-muted tabular-nums">{index + 1}.</span>
                <span className="min-w-0 flex-1 truncate">{label}</span>
                <IconButton
                  size="sm"
                  label={t('editor.chainMoveUp', { label })}
                  disabled={index === 0}
                  onClick={() => move(index, index - 1)}
                >
                  <ChevronIcon direction="up" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('editor.chainMoveDown', { label })}
                  disabled={index === chain.length - 1}
                  onClick={() => move(index, index + 1)}
                >
                  <ChevronIcon direction="down" />
                </IconButton>
                <IconButton
                  size="sm"
                  label={t('editor.chainRemove', { label })}
                  onClick={() => onChange(chain.toSpliced(index, 1))}
                >
                  <CloseIcon />
                </IconButton>
              </li>
            )
          })}
        </ol>
      )}
      {candidates.length > 0 && chain.length < MAX_HOPS && (
        <Combobox
          aria-label={t('editor.chainAdd')}
          placeholder={t('editor.chainAddPlaceholder')}
          value={undefined}
          onValueChange={(hop: string) => onChange([...chain, hop])}
          options={candidates}
        />
      )}
    </>
  )
}
