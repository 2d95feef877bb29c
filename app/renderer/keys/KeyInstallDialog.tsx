/*
 * Lets the user choose a key and hosts, installs the key on them and shows the result for each
 * host. The dialog holds the selection, while useInstallRun holds the results, the counts and the
 * controller that can stop the run. Results arrive one by one through a callback, and
 * InstallResults draws them below the fields. Both fields are disabled during a run, so the
 * results on screen belong to the selected key. A retry goes through the same path as the first
 * run, with fewer hosts.
 */
import { useEffect, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '#core-model/ids'
import { i18n } from '../i18n/i18n.ts'
import { Button } from '../kit/controls/Button.tsx'
import { Combobox } from '../kit/controls/Combobox.tsx'
import { MultiPicker } from '../kit/controls/MultiPicker.tsx'
import { useHostOptions } from '../kit/controls/record-options.ts'
import { HelpText } from '../kit/display/HelpText.tsx'
import { Field } from '../kit/forms/Field.tsx'
import { Dialog } from '../kit/layers/Dialog.tsx'
import { useHosts, useKeysList } from '../state/entities.ts'
import { hostName } from '../state/host-names.ts'
import { noteJob } from '../state/prompts.ts'
import { type InstallCounts, type InstallResult, installOnHosts } from './install.ts'
import { InstallResults } from './InstallResults.tsx'
import { hasPublicKey, keyTypeLabel } from './key-facts.ts'

/**
 * The key and the hosts are just the selection to start with; changing them later has no effect on
 * an open dialog.
 */
export interface KeyInstallDialogProps {
  keyId?: string
  hostIds?: readonly string[]
  onClose: () => void
}

/** Open while mounted. Closing it stops a run before its next host. */
export function KeyInstallDialog({ keyId, hostIds = [], onClose }: KeyInstallDialogProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { data: keys } = useKeysList()
  const { data: hosts } = useHosts()
  const [chosenKeyId, chooseKey] = useState(keyId)
  const [chosenHostIds, chooseHosts] = useState(hostIds)
  const { results, counts, isRunning, run, forget } = useInstallRun()

  const keyOptions = useMemo(
    () =>
      keys?.filter(hasPublicKey).map((key) => ({ value: key.id, label: `${key.label} · ${keyTypeLabel(key)}`, key })),
    [keys],
  )
  const named = useHostOptions(hosts)
  const hostOptions = hosts && named
  // Without a choice, a key is taken by itself if it is the only one: one option is selected, of
  // two neither is. A chosen id that is not among the options, for instance because the key has no
  // public part, gives no key, and the install button stays disabled.
  const key = keyOptions?.find(({ value }) => (chosenKeyId ? value === chosenKeyId : keyOptions.length === 1))?.key
  const isReady = key !== undefined && chosenHostIds.length > 0
  // Taken from the current selection, so a failed host that was deselected is not tried again.
  const failedIds = chosenHostIds.filter((hostId) => results.get(hostId)?.state === 'failed')
  // Depends on how the dialog was opened, not on the selection, so the title stays the same while
  // hosts are picked.
  const onlyHost = hostIds.length === 1 ? hosts?.find((host) => host.id === hostIds[0]) : undefined

  function install(targets: readonly string[]) {
    if (!key) return
    // Pins a key that was selected by itself. Otherwise a second key that appears in the list
    // during the run would leave no key selected, and the results would vanish.
    chooseKey(key.id)
    void run(key.id, targets)
  }

  function changeKey(next: string) {
    // The old results would offer to log in with a key that was installed nowhere.
    if (next !== key?.id) forget()
    chooseKey(next)
  }

  const footer = (
    <>
      <Button onClick={onClose}>{t('install.close')}</Button>
      {failedIds.length > 0 && !isRunning && <Button onClick={() => install(failedIds)}>{t('install.retry')}</Button>}
      <Button variant="primary" busy={isRunning} disabled={!isReady} onClick={() => install(chosenHostIds)}>
        {t(isRunning ? 'install.runningButton' : 'install.run')}
      </Button>
    </>
  )
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      title={onlyHost ? t('install.titleHost', { label: hostName(onlyHost) }) : t('install.title')}
      description={t('install.intro')}
      footer={footer}
    >
      {keyOptions?.length === 0 ? (
        <HelpText>{t('install.noKeys')}</HelpText>
      ) : (
        <Field label={t('install.key')} htmlFor={`${id}-key`} help="keyInstall.key">
          <Combobox
            id={`${id}-key`}
            options={keyOptions ?? []}
            value={key?.id}
            onValueChange={changeKey}
            placeholder={t('install.chooseKey')}
            disabled={isRunning}
          />
        </Field>
      )}
      {hostOptions?.length === 0 ? (
        <HelpText>{t('install.noHosts')}</HelpText>
      ) : (
        <Field
          label={t('install.hosts')}
          htmlFor={`${id}-hosts`}
          help="keyInstall.hosts"
          hint={chosenHostIds.length > 0 && t('install.hostsSelected', { count: chosenHostIds.length })}
        >
          <MultiPicker
            id={`${id}-hosts`}
            aria-label={t('install.hosts')}
            searchLabel={t('install.hostsSearch')}
            options={hostOptions}
            values={chosenHostIds}
            onValuesChange={chooseHosts}
            disabled={isRunning}
          />
        </Field>
      )}
      {results.size > 0 && key && (
        <InstallResults keyRow={key} hostIds={chosenHostIds} results={results} counts={counts} />
      )}
      {results.size === 0 && !isReady && <HelpText>{t('install.needKeyAndHost')}</HelpText>}
    </Dialog>
  )
}

function useInstallRun() {
  const [results, setResults] = useState<ReadonlyMap<string, InstallResult>>(new Map())
  const [counts, setCounts] = useState<InstallCounts>()
  const [running, setRunning] = useState<AbortController>()
  // Unmounting aborts the run, which is how closing the dialog stops it. The cleanup also fires
  // when a finished run is cleared, where an abort changes nothing.
  useEffect(() => () => running?.abort(), [running])

  async function run(keyId: string, targets: readonly string[]) {
    // Each run has its own controller and job id. The id goes along with each request, and the job
    // registered under it offers a way to stop the run.
    const controller = new AbortController()
    const jobId = newId()
    noteJob(jobId, { cancelLabel: i18n.t('keychain:install.stop'), cancel: () => controller.abort() })
    // Makes a new map for each report, as React would not notice a change within the old one.
    const report = (hostId: string, result: InstallResult) =>
      setResults((before) => new Map(before).set(hostId, result))
    setRunning(controller)
    setCounts(undefined)
    // Keeps the earlier results, so a retry of db still shows web as added while db goes back to
    // waiting.
    setResults(new Map([...results, ...targets.map((hostId) => [hostId, { state: 'waiting' }] as const)]))
    // Failed requests come back as results and do not throw, so the steps below are reached. The
    // counts cover this run alone: after a retry of one host they add up to 1.
    setCounts(await installOnHosts(keyId, targets, report, controller.signal, jobId))
    noteJob(jobId)
    // After a stop, these wait no longer.
    setResults((before) => new Map(before.entries().filter(([, { state }]) => state !== 'waiting')))
    // Comes last, so the fields and buttons are released when the results are final.
    setRunning(undefined)
  }

  // Called on a change of key, which is not possible during a run, so no late report can bring old
  // results back.
  function forget() {
    setResults(new Map())
    setCounts(undefined)
  }
  return { results, counts, isRunning: running !== undefined, run, forget }
}
