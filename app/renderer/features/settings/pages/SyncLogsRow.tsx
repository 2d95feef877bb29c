/*
 * Renders the switch for syncing terminal logs, with a question in between when shared vaults are
 * concerned. Turning it on first looks up the vaults and their logs; the setting is saved at once
 * if no shared vault matters, and otherwise only after the dialog is confirmed. The pending
 * question is the only local state, and its presence is what keeps the dialog open. Turning the
 * switch off never asks.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isSharedVault } from '#core-model/records/approvals'
import { isEditable } from '#core-model/records/rights'
import { invoke } from '../../../bridge.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { useSettingRow } from '../rows.tsx'

interface Question {
  /** The vaults whose members would read the logs. */
  names: string
  /** How many logs of these vaults have stayed on this computer so far. */
  earlier: number
  /**
   * Whether the logs counted in `earlier` are to be sent too. Starts as false, so this takes a
   * deliberate tick.
   */
  sendsEarlier: boolean
}

/** Asks before others get to read what the person's terminals print. */
export function SyncLogsRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('sync.syncLogs')
  const [question, ask] = useState<Question>()

  const turnOn = () =>
    attempt(async () => {
      const vaults = await invoke('vaults.list')
      const shared = vaults.filter((vault) => isSharedVault(vault) && vault.loggingEnabled && isEditable(vault))
      // Only shared vaults that have logging enabled and that the person can edit count.
      if (shared.length === 0) {
        await save(true)
        return
      }
      // A set keeps the lookup cheap, as it is done once per log.
      const ids = new Set(shared.map(({ id }) => id))
      const earlier = (await invoke('logs.list', {})).filter((log) => log.localOnly && ids.has(log.vaultId)).length
      ask({ names: shared.map(({ name }) => name).join(', '), earlier, sendsEarlier: false })
    })
  const answer = useSubmit(question !== undefined, () =>
    attempt(async () => {
      // Earlier logs go out only after the setting was really saved. The question is closed even
      // if saving reports failure, but stays open if a call throws.
      if ((await save(true)) && question!.sendsEarlier) await invoke('logs.sendEarlier')
      ask(undefined)
    }),
  )

  return (
    <>
      <SwitchRow
        {...row}
        description={t('logs.syncHint')}
        value={value}
        onValueChange={(isOn) => void (isOn ? turnOn() : save(false))}
      />
      <ConfirmDialog
        open={question !== undefined}
        busy={answer.isBusy}
        title={t('logs.share.title')}
        description={question && t('logs.share.body', { names: question.names })}
        confirmLabel={t('logs.share.confirm')}
        onCancel={() => ask(undefined)}
        onConfirm={answer.submit}
      >
        {question && question.earlier > 0 && (
          <Checkbox
            checked={question.sendsEarlier}
            onCheckedChange={(sendsEarlier) => ask({ ...question, sendsEarlier })}
            label={t('logs.share.earlier', { count: question.earlier })}
          />
        )}
      </ConfirmDialog>
    </>
  )
}
