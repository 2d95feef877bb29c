/*
 * Renders the fields that choose where tailnet devices come from: the local command line or an
 * API. The values live in the caller's draft, and which fields appear is derived from them on each
 * render. The load button is also the caller's and is only placed here.
 */
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { normalizeControlUrl } from '#core-model/hosts/control-url'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import type { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import type { TailnetSource } from './tailscale.ts'

/**
 * The draft comes from the caller's useDraft, so typed values outlive the fields that disappear
 * when the source changes.
 */
interface TailnetSourceFieldsProps {
  draft: ReturnType<typeof useDraft<TailnetSource>>
  /** Rendered beside the last field. */
  loadButton: ReactNode
}

export function TailnetSourceFields({ draft: { values, change, bind }, loadButton }: TailnetSourceFieldsProps) {
  const { t } = useTranslation('hosts')
  const id = useId()
  // Normalized on each render, so the error below follows the typing.
  const control = normalizeControlUrl(values.controlUrl)
  const isApi = values.source === 'api'
  // An address that is not valid does not count as Headscale, so the tailnet field stays until the
  // address is accepted. A null url means that no own control server is set.
  const isHeadscale = control.ok && control.url !== null
  // The load button appears once, beside the last visible field: next to the source for 'cli', and
  // next to the API key for 'api'.
  return (
    <>
      <div className="flex items-end justify-between gap-3">
        <Field label={t('tailscale.source')} htmlFor={id} help="tailscale.source">
          <SegmentedControl
            aria-label={t('tailscale.source')}
            value={values.source}
            options={[
              { value: 'cli', label: t('tailscale.sourceCli') },
              { value: 'api', label: t('tailscale.sourceApi') },
            ]}
            onChange={(source) => change({ source })}
          />
        </Field>
        {!isApi && loadButton}
      </div>
      {isApi && (
        <>
          <TextField
            label={t('tailscale.controlUrl')}
            help="tailscale.controlUrl"
            hint={t('tailscale.controlUrlHint')}
            error={!control.ok && t(`tailscale.controlUrlInvalid.${control.problem}`)}
            placeholder="https://headscale.example.com"
            spellCheck={false}
            {...bind('controlUrl')}
          />
          <div className="flex items-end gap-3 *:not-last:flex-1">
            {!isHeadscale && (
              <TextField
                label={t('tailscale.tailnet')}
                help="tailscale.tailnet"
                required
                placeholder="example.com"
                spellCheck={false}
                {...bind('tailnet')}
              />
            )}
            <TextField
              label={t('tailscale.apiKey')}
              help="tailscale.apiKey"
              required
              type="password"
              placeholder="tskey-api-…"
              {...bind('apiKey')}
            />
            {loadButton}
          </div>
        </>
      )}
    </>
  )
}
