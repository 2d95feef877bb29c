/*
 * Shows a freshly created recovery kit and lets the person print it, write it to a file, or
 * confirm by hand that it is stored. Saving and the checkbox meet in one flag, `isStored`: a
 * successful save sets it, the checkbox sets or clears it, and the primary button stays disabled
 * until it is true. The sheet ends through `onDone`, which passes that flag on, so the parent can
 * tell a confirmed kit from one that the lock closed early.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { toB64, utf8 } from '#core-model/bytes'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { useContentProtection } from '../../../../kit/content-protection.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../../kit/file-dialogs.ts'
import { DialogFrame } from '../../../../kit/layers/DialogFrame.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { useMounted } from '../../../../kit/mounted.ts'
import { captionClass } from '../../../../kit/styles.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'
import { printArea } from './print-area.ts'

/**
 * Taken from the contract, so a change to the answer of `recovery.create` shows up here at compile
 * time. `printable` is the key as displayed in the sheet, while `text` is the whole document that
 * is saved and printed.
 */
export type RecoveryKit = InvokeAnswer<'recovery.create'>

/** Anyone who reads the file can take over the account. */
const OWNER_ONLY = 0o600

interface KitSheetProps {
  kit: RecoveryKit
  /** `isStored` is false if the application locked before the person confirmed it. */
  onDone: (isStored: boolean) => void
}

/** The key is shown only once, so only "Done" closes this. */
export function KitSheet({ kit, onDone }: KitSheetProps) {
  const { t } = useTranslation('account')
  const [isStored, setStored] = useState(false)
  // Tells whether the protection took effect, not just that it was requested. The notice in the
  // sheet depends on it.
  const isProtected = useContentProtection()
  const isMounted = useMounted()
  // Passes the flag rather than a fixed false, because the person may have saved the kit or ticked
  // the box before the lock came.
  useCloseOnLock(() => onDone(isStored))

  // Leaves `isStored` untouched on each way out except success: no path chosen, the sheet already
  // gone, or a failed write.
  async function save() {
    const path = await pickSavePath({
      title: t('recovery.saveTitle'),
      defaultPath: 'Velmarch Recovery Kit.txt',
      filters: [{ name: t('recovery.saveFilter'), extensions: ['txt'] }],
    })
    // The system's file dialog stays open when the lock closes this one.
    if (!path || !isMounted.current) return
    try {
      // Encoded as UTF-8 and then as base64, so the file's content travels as a string in the
      // request.
      const data = toB64(utf8(kit.text))
      await invoke('fs.writeFile', { target: { kind: 'local' }, path, data, mode: OWNER_ONLY, overwrite: true })
      // Reached only after the write has succeeded. If it fails, "Done" stays disabled unless the
      // box was ticked by hand.
      setStored(true)
      toast({ title: t('recovery.saved'), variant: 'success' })
    } catch (error) {
      toast({ title: t('recovery.saveFailed'), description: messageOf(error), variant: 'error' })
    }
  }

  return (
    <DialogFrame
      dismissible={false}
      onDismiss={() => onDone(isStored)}
      size="lg"
      title={t('recovery.kitTitle')}
      description={t('recovery.kitBody')}
      footer={
        <>
          <Button onClick={printArea}>{t('recovery.print')}</Button>
          <Button onClick={() => void save()}>{t('recovery.save')}</Button>
          <Button variant="primary" disabled={!isStored} onClick={() => onDone(true)}>
            {t('recovery.done')}
          </Button>
        </>
      }
    >
      {isProtected && <Notice tone="warning">{t('recovery.protected')}</Notice>}
      <div className="flex flex-col gap-1.5">
        <h3 className={captionClass}>{t('recovery.keyLabel')}</h3>
        <p className="rounded-md bg-hover px-4 py-3 text-center font-mono text-lg select-all">{kit.printable}</p>
        <HelpText>{t('recovery.createdAt', { date: formatDate(kit.createdAt, DATE_AND_TIME) })}</HelpText>
      </div>
      <pre data-print-area className="hidden font-mono text-base">
        {kit.text}
      </pre>
      <Checkbox
        label={t('recovery.storedConfirm')}
        help="recovery.stored"
        checked={isStored}
        onCheckedChange={setStored}
      />
    </DialogFrame>
  )
}
