import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FwdApproval } from '#contract/ipc/views/forwards'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { isRunning, startForward, stopForward, useForwards } from '../../workspace/forwards.ts'
import { ruleName } from './present.ts'
import type { Rule } from './rows.ts'

export const openUrl = (url: string): void => void attempt(() => invoke('shell.openExternal', { url }))

/** Starts and stops forwards, and asks for approval where a start needs it. */
export function useRuleSwitch() {
  const { t } = useTranslation('forwarding')
  const [approval, setApproval] = useState<FwdApproval>()

  const report = (description: string) => toast({ variant: 'error', title: t('errors.startFailed'), description })

  async function run(ruleId: string, name: string, change: (ruleId: string) => Promise<unknown>): Promise<void> {
    try {
      await change(ruleId)
    } catch (error) {
      // If the approval cannot be fetched, the original error is the best one to show.
      const needed =
        isVelmarchError(error, 'FWD_NEEDS_APPROVAL') && (await invoke('fwd.approval', { ruleId }).catch(() => null))
      if (needed) setApproval(needed)
      // The rule itself says why a start has failed.
      else if (!(ruleId in useForwards.getState().startErrors)) report(`${name}: ${messageOf(error)}`)
    }
  }

  return {
    approval,
    cancelApproval: () => setApproval(undefined),
    toggle: (rule: Rule): void =>
      void run(rule.id, ruleName(t, rule), isRunning(useForwards.getState().all[rule.id]) ? stopForward : startForward),
    restart: (rule: Rule): void =>
      void run(rule.id, ruleName(t, rule), async (ruleId) => {
        await stopForward(ruleId)
        await startForward(ruleId)
      }),
    approveAndStart: (shown: FwdApproval): void => {
      setApproval(undefined)
      invoke('fwd.approve', { ruleId: shown.ruleId, key: shown.key }).then(
        // Starts and never toggles, because the rule may have started meanwhile.
        () => run(shown.ruleId, ruleName(t, shown), startForward),
        (error: unknown) => report(messageOf(error)),
      )
    },
  }
}
