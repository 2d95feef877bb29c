/*
 * Shows the hardware keys of the keychain and lets the person generate or delete them. Two queries
 * feed the list: the stored keys decide which rows appear, and the answer of hwkey.list adds live
 * details to them. Generating and deleting both send their request through changeHardware, which
 * rewords one kind of error and marks the live details stale after a success. Local state only
 * tracks whether the create dialog is open and which key awaits confirmation of its deletion.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import type { KeyView } from '../../../keys/key-facts.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { KeychainIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { ListRow } from '../../../kit/screens/ListRow.tsx'
import { byId, useKeysList } from '../../../state/entities.ts'
import { queryClient } from '../../../state/queries.ts'
import { isBlank } from '../../../validation/fields.ts'
import type { EditorProps } from '../dialog-props.ts'

/**
 * The query and the invalidation in changeHardware must use the same key, or the rows would keep
 * old details after a change.
 */
const HARDWARE_LIST_KEY = ['hwkey', 'list']

/** Keys in the secure hardware of this device. */
export function HardwareKeysPanel({ vaultId }: Pick<EditorProps, 'vaultId'>) {
  const { t } = useTranslation(['keychain', 'common'])
  // This stays undefined until the key list has loaded, so the empty state appears only for a
  // loaded list without hardware keys, not while loading.
  const keys = useKeysList().data?.filter(({ keyType }) => keyType === 'hardware')
  // A failed or pending query leaves the rows in place; they then fall back to the values stored
  // with each key.
  const details = byId(useQuery({ queryKey: HARDWARE_LIST_KEY, queryFn: () => invoke('hwkey.list') }).data?.keys)
  const [isCreating, setCreating] = useState(false)
  const [doomed, askDelete] = useState<KeyView>()

  // The confirmation closes before the answer arrives, so a failure is left to attempt instead of
  // being shown in the dialog.
  function remove({ id: keyId }: KeyView) {
    askDelete(undefined)
    void attempt(() => changeHardware(invoke('hwkey.delete', { keyId })))
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col gap-1.5 overflow-y-auto px-4 py-3">
      <Button variant="primary" className="mb-1.5 self-start" onClick={() => setCreating(true)}>
        {t('hardware.generate')}
      </Button>
      {keys?.length === 0 && <EmptyState icon={<KeychainIcon />} title={t('hardware.empty')} />}
      {keys?.map((key) => {
        // The live entry is found by the hardware handle, not by the id of the stored key. Its
        // values win where present: the badge takes the live provider, then the stored one, then a
        // general title.
        const live = details.get(key.hardware?.handle ?? '')
        return (
          <ListRow
            key={key.id}
            leading={<GlyphTile glyph={<KeychainIcon />} />}
            title={key.label}
            badge={<Badge tone="neutral">{live?.provider ?? key.hardware?.provider ?? t('hardware.title')}</Badge>}
            subtitle={live?.fingerprintSha256 ?? key.fingerprintSha256}
            monoSubtitle
            meta={live?.userPresence && t('hardware.presence')}
            trailing={
              <Button variant="caution" size="sm" onClick={() => askDelete(key)}>
                {t('common:actions.delete')}
              </Button>
            }
          />
        )
      })}
      {isCreating && <CreateDialog vaultId={vaultId} onClose={() => setCreating(false)} />}
      {doomed && (
        <ConfirmDialog
          open
          destructive
          title={t('hardware.deleteTitle')}
          description={t('hardware.deleteBody', { label: doomed.label })}
          confirmLabel={t('common:actions.delete')}
          onConfirm={() => remove(doomed)}
          onCancel={() => askDelete(undefined)}
        />
      )}
    </div>
  )
}

function CreateDialog({ vaultId, onClose }: Omit<EditorProps, 'onSaved' | 'vaultField'>) {
  const { t } = useTranslation('keychain')
  const form = useForm({
    values: { label: '', userPresence: true },
    // A usable label gives false here, which stands for no error.
    validate: ({ label }) => ({ label: isBlank(label) && t('errors.labelRequired') }),
    async submit(values) {
      const label = values.label.trim()
      // The trimmed label comes after the spread so that it replaces the typed one: " laptop " is
      // sent as "laptop". If the request fails, the await throws, so there is no success toast and
      // the dialog stays open.
      await changeHardware(invoke('hwkey.generate', { ...values, label, vaultId }))
      toast({ title: t('hardware.generated', { label }), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('hardware.generateTitle')}
      description={t('hardware.generateBody')}
      submitLabel={t('generate.submit')}
      {...form.dialog}
    >
      <TextField label={t('generate.label')} help="hwKey.label" required autoFocus {...form.field('label')} />
      <SettingsGroup>
        <SwitchRow label={t('hardware.requirePresence')} help="hwKey.requirePresence" {...form.bind('userPresence')} />
      </SettingsGroup>
    </FormDialog>
  )
}

/**
 * Takes a request that is already running and passes on its failure, so callers can stop there. It
 * is not a component and cannot use the translation hook, hence the direct use of i18n.
 */
async function changeHardware(request: Promise<unknown>): Promise<void> {
  await request.catch((error: unknown) => {
    throw isVelmarchError(error, 'KEY_UNSUPPORTED') ? new Error(i18n.t('keychain:hardware.unsupported')) : error
  })
  // Reached only after a success. The refetch is not awaited, so a dialog can close without
  // waiting for the new list.
  void queryClient.invalidateQueries({ queryKey: HARDWARE_LIST_KEY })
}
