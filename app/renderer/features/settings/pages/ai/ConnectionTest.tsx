/*
 * Asks the main process to test the saved provider, then shows the outcome and the models it
 * found. The request takes no provider argument, so pending field saves must finish first. The
 * result is kept together with a key of the settings it belongs to, and on each render it is
 * judged again against the provider now on screen. A model chosen from the result goes back to the
 * parent, which saves it.
 */
import { useMutation } from '@tanstack/react-query'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { currentSettings } from '../../../../state/settings.ts'
import { useSettingsPage } from '../../context.ts'
import { Row } from '../../rows/Row.tsx'
import { type AiTestReport, TEST_TONE, aiTestKey, statusNow } from './test-view.ts'

/** Fetches the list of models from the saved provider, and lets the person choose one. */
export function ConnectionTest(props: { provider: AiProviderConfig; onPickModel: (model: string) => void }) {
  const { provider, onPickModel } = props
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const test = useMutation({
    async mutationFn() {
      // Pressing the button has just blurred a field, which saves it.
      await settled()
      const testedFor = aiTestKey(currentSettings()['ai.provider'])
      // Turns a rejected call into an ordinary report, so that a failure is displayed the same way
      // as any other result, with its message as the detail.
      const failed = (error: unknown): AiTestReport => ({
        status: 'failed',
        models: [],
        url: '',
        detail: messageOf(error),
      })
      return { testedFor, report: await invoke('ai.test').catch(failed) }
    },
  })

  return (
    <Row label={t('ai.test.label')} description={t('ai.test.hint')}>
      <Button busy={test.isPending} onClick={() => test.mutate()}>
        {t(test.isPending ? 'ai.test.busy' : 'ai.test.button')}
      </Button>
      {test.data && <Report {...test.data} provider={provider} onPickModel={onPickModel} />}
    </Row>
  )
}

function Report(props: {
  report: AiTestReport
  testedFor: string
  provider: AiProviderConfig
  onPickModel: (model: string) => void
}) {
  const { report, testedFor, provider, onPickModel } = props
  const { t } = useTranslation('settings')
  const modelsId = useId()
  // Worked out anew on each render. A `no-model` report listing `small` and `large` becomes `ok`
  // once `large` is saved, without another request. If the kind, address or key differs from what
  // was tested, there is no status and the report is hidden.
  const status = statusNow(report, testedFor, provider)
  if (!status) return null
  const { url, models, detail, hint } = report
  // Trimmed as in `statusNow`, so the selected chip and the status agree about which model is
  // meant.
  const model = provider.model.trim()
  const tone = TEST_TONE[status]
  return (
    <div className="flex w-full flex-col gap-3 pb-1">
      <Notice tone={tone}>
        <p>{t(`ai.test.status.${status}`, { model, url })}</p>
        {status === 'unreachable' && hint && <p>{t(`ai.test.reach.${hint}`)}</p>}
        {detail && tone !== 'info' && <p className="text-muted">{detail}</p>}
      </Notice>
      {models.length > 0 && (
        <div role="group" aria-labelledby={modelsId} className="flex flex-col gap-2">
          <p id={modelsId} className="text-sm text-muted">
            {t('ai.test.models')}
          </p>
          <div className="flex max-h-48 flex-wrap gap-1.5 overflow-y-auto">
            {models.map((name) => (
              <Chip key={name} selected={name === model} onClick={() => onPickModel(name)}>
                {name}
              </Chip>
            ))}
          </div>
        </div>
      )}
    </div>
  )
}
