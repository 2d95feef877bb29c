/*
 * Edits three numeric limits for recordings: the size of one, the days they are kept and the space
 * for them together. Text is validated before it is converted and saved. The size limit and the
 * space depend on each other, so the first is checked against the second, and lowering the second
 * can lower the first.
 */
import { useTranslation } from 'react-i18next'
import {
  RECORDING_MAX_SIZE_MB,
  RECORDING_RETENTION_DAYS,
  RECORDING_STORAGE_MB,
} from '#core-model/terminal/recording-retention'
import { toast } from '../../../../kit/layers/toast.ts'
import { useSettingRow } from '../../rows/SettingRows.tsx'
import { TextFieldRow } from '../../rows/TextFieldRow.tsx'

export function RecordingLimits() {
  const { t } = useTranslation('settings')
  const maxSize = useSettingRow('recording.maxSizeMb')
  const retention = useSettingRow('recording.retentionDays')
  const storage = useSettingRow('recording.storageMb')

  // Takes the bounds first and returns the validator, which gives undefined for valid text. The
  // digits pattern refuses signs, fractions and '1e1', and also empty text, which Number would
  // turn into 0 and so let through where the minimum is 0.
  const problemIn = (bounds: { min: number; max: number }) => (text: string) => {
    const isWithin = /^\d+$/.test(text.trim()) && Number(text) >= bounds.min && Number(text) <= bounds.max
    return isWithin ? undefined : t('recordings.range', bounds)
  }
  const problemOfMaxSize = (text: string) =>
    problemIn(RECORDING_MAX_SIZE_MB)(text) ??
    (Number(text) > storage.value ? t('recordings.aboveStorage', { mb: storage.value }) : undefined)

  /** The limit for one part is never above that for all recordings, so both rows are kept consistent. */
  async function saveStorage(text: string) {
    const mb = Number(text)
    // Compared before the first await, with the size limit as it was when the text was submitted.
    // With a limit of 50, a new space of 32 is below it and lowers it to 32; a space of 50 leaves
    // it alone.
    const isAbove = maxSize.value > mb
    // The space is saved first, so if that fails the size limit stays untouched. The message
    // appears only when both saves succeeded.
    if (!(await storage.save(mb)) || !isAbove || !(await maxSize.save(mb))) return
    toast({ title: t('recordings.maxLowered', { mb }), variant: 'warning' })
  }

  return (
    <>
      <TextFieldRow
        short
        {...maxSize.row}
        description={maxSize.value > storage.value && t('recordings.capped', { mb: storage.value })}
        value={String(maxSize.value)}
        validate={problemOfMaxSize}
        onSubmit={(text) => maxSize.save(Number(text))}
      />
      <TextFieldRow
        short
        {...retention.row}
        value={String(retention.value)}
        validate={problemIn(RECORDING_RETENTION_DAYS)}
        onSubmit={(text) => retention.save(Number(text))}
      />
      <TextFieldRow
        short
        {...storage.row}
        value={String(storage.value)}
        validate={problemIn(RECORDING_STORAGE_MB)}
        onSubmit={saveStorage}
      />
    </>
  )
}
