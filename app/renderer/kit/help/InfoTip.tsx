import { type ReactNode, use, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { labelled } from '../../format/labelled.ts'
import { cn } from '../cn.ts'
import { useFieldHelp } from './field-help.ts'
import { HelpHintContext } from './HelpHint.tsx'
import { InfoIcon } from '../icons.tsx'
import { InfoTipBody } from './InfoTipBody.tsx'
import { keepFocus } from '../layers/focus.ts'
import { Popover } from '../layers/Popover.tsx'

export interface InfoTipProps {
  help: HelpId
  /** The name of the field. Without a text, the button has the name in the help entry. */
  label?: ReactNode
}

type TipState = 'closed' | 'hover' | 'pinned'

const HOVER_OPEN_MS = 350
/** Time to move the pointer from the button to the tip. */
const HOVER_CLOSE_MS = 150
/** A longer tip is wider, so that it fits into the smallest window: it cannot be scrolled with the keyboard. */
const LONG_TEXT_CHARS = 400
/** Characters that are as wide as two Latin letters. */
const WIDE_CHARS = /[\p{sc=Hira}\p{sc=Kana}\p{sc=Han}]/gu

/** The ⓘ beside a field. It cannot be focused: the keyboard opens it through `helpScope`. */
export function InfoTip({ help, label }: InfoTipProps) {
  const { t } = useTranslation()
  const [state, setState] = useState<TipState>('closed')
  const ownName = typeof label === 'string' ? label : undefined
  // A tip with its own label needs no texts until it opens, so they are not loaded when the window starts.
  const entry = useFieldHelp(help, ownName === undefined || state !== 'closed')
  const [side, setSide] = useState<'top' | 'bottom'>('bottom')
  const button = useRef<HTMLButtonElement>(null)
  const timer = useRef<number>(undefined)
  const register = use(HelpHintContext)
  useLayoutEffect(() => register?.(true), [register])
  useEffect(() => () => clearTimeout(timer.current), [])

  function become(next: TipState) {
    clearTimeout(timer.current)
    const box = button.current?.getBoundingClientRect()
    if (state === 'closed' && box) setSide(box.top > innerHeight - box.bottom ? 'top' : 'bottom')
    setState(next)
  }
  function changeLater(next: TipState, delay: number) {
    clearTimeout(timer.current)
    timer.current = window.setTimeout(() => become(next), delay)
  }
  function leave() {
    if (state === 'hover') changeLater('closed', HOVER_CLOSE_MS)
    else clearTimeout(timer.current)
  }

  const name = t('help.about', { label: ownName ?? entry?.label ?? '' })
  const spoken =
    entry &&
    [
      entry.summary,
      ...entry.facts.map(([term, text]) => labelled(term, text)),
      ...(entry.caution ? [labelled(t('help.caution'), entry.caution)] : []),
    ].join(' ')
  const isLong = spoken !== undefined && spoken.replaceAll(WIDE_CHARS, 'xx').length > LONG_TEXT_CHARS
  return (
    <span className="relative inline-flex shrink-0">
      <Popover
        open={state !== 'closed' && entry !== undefined}
        onOpenChange={() => become('closed')}
        side={side}
        className={cn(
          'flex max-h-(--radix-popper-available-height) flex-col text-sm/4.5',
          isLong ? 'max-w-lg' : 'max-w-80',
        )}
        contentProps={{
          'aria-label': name,
          onOpenAutoFocus: keepFocus,
          onMouseDown: keepFocus,
          onPointerEnter: () => clearTimeout(timer.current),
          onPointerLeave: leave,
        }}
        trigger={
          <button
            ref={button}
            type="button"
            tabIndex={-1}
            data-help={help}
            className="-m-1 cursor-help rounded-full p-1 text-subtle hover:text-text aria-expanded:text-primary"
            onMouseDown={keepFocus}
            onClick={(event) => {
              // The popover would toggle as well, and close a tip that was opened by hovering.
              event.preventDefault()
              become(state === 'pinned' ? 'closed' : 'pinned')
            }}
            onPointerEnter={({ pointerType }) => {
              if (state === 'closed' && pointerType === 'mouse') changeLater('hover', HOVER_OPEN_MS)
            }}
            onPointerLeave={leave}
          >
            <InfoIcon className="p-px" />
            <span className="sr-only">{name}</span>
          </button>
        }
      >
        {entry && <InfoTipBody entry={entry} />}
      </Popover>
      <span role="status" className="sr-only">
        {state === 'pinned' && spoken}
      </span>
    </span>
  )
}
