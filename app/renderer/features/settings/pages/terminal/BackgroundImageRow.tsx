/*
 * Shows the terminal's background image as a small preview, with buttons to choose another one or
 * remove it. The image comes from the shared `useBackgroundImage` state, and the bridge calls do
 * the actual choosing and clearing. After either of them succeeds, `changed` drops the old refusal
 * and announces the change, which is how the new state gets beyond this row. Only the busy flag
 * and the refusal text are local.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { attempt } from '../../../../kit/layers/toast.ts'
import {
  announceBackgroundImage,
  refreshBackgroundImage,
  useBackgroundImage,
} from '../../../terminal-background/background.ts'
import { Row } from '../../rows/Row.tsx'

export function BackgroundImageRow() {
  const { t } = useTranslation('settings')
  const { image } = useBackgroundImage()
  const [isBusy, setBusy] = useState(false)
  const [refusal, setRefusal] = useState<string>()
  // Asks for a refresh once, when the row is mounted. `void` matters because an effect may return
  // only a cleanup function, not a promise.
  useEffect(() => void refreshBackgroundImage(), [])

  async function choose() {
    setBusy(true)
    // `finally` ends the busy state on a rejection, too, and then lets the error through to
    // `attempt`.
    const answer = await invoke('terminalBackground.choose').finally(() => setBusy(false))
    // The reason becomes part of the translation key, so each new reason needs a text of its own.
    // A status other than "refused" or "set" changes nothing here, and an earlier refusal stays
    // visible.
    if (answer.status === 'refused') setRefusal(t(`terminal.backgroundRefused_${answer.reason}`))
    if (answer.status === 'set') await changed()
  }

  // Returns the promise of the announcement, so that both `choose` and the remove button wait for
  // it and its failure reaches `attempt`.
  function changed() {
    setRefusal(undefined)
    return announceBackgroundImage()
  }

  return (
    <Row
      settingKey="terminalBackground"
      label={t('terminal.backgroundImage')}
      help="settings.terminalBackground"
      description={!image && t('terminal.backgroundNone')}
    >
      <div className="flex items-center gap-2">
        {image && (
          <img
            src={image.dataUrl}
            alt={t('terminal.backgroundPreview', { width: image.width, height: image.height })}
            className="h-9 w-14 rounded-md border object-cover"
          />
        )}
        <Button busy={isBusy} onClick={() => void attempt(choose)}>
          {t('terminal.backgroundChoose')}
        </Button>
        <Button
          variant="text"
          disabled={!image}
          onClick={() => void attempt(() => invoke('terminalBackground.clear').then(changed))}
        >
          {t('terminal.backgroundRemove')}
        </Button>
      </div>
      {refusal && (
        <ErrorText small className="w-full">
          {refusal}
        </ErrorText>
      )}
    </Row>
  )
}
