import { useTranslation } from 'react-i18next'
import { builtinsIn, parseVariables } from '#core-model/snippets/snippet-template'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { MoreIcon } from '../../kit/icons.tsx'
import { Menu } from '../../kit/layers/Menu.tsx'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { DetailSection } from '../../kit/screens/DetailSection.tsx'
import { isNote } from '../../workspace/snippets/sending.ts'
import { useTargetOf } from '../../workspace/snippets/targets.ts'
import { type SnippetContext, moreEntries, placeText, recordEntries, sendingEntries } from './actions.ts'
import type { SnippetRow } from './rows.ts'
import { KindBadge } from './SnippetItem.tsx'

interface SnippetDetailProps {
  row: SnippetRow
  context: SnippetContext
  onBack: () => void
}

export function SnippetDetail({ row, context, onBack }: SnippetDetailProps) {
  const { t } = useTranslation(['snippets', 'common', 'macro'])
  const { snippet, snippetPackage, viewOnly } = row
  const { name, description, script, updatedAt } = snippet
  const variables = parseVariables(script)
  const builtins = builtinsIn(script)
  const target = useTargetOf(snippet)
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle
        title={name}
        badges={
          <>
            <KindBadge snippet={snippet} />
            <VaultBadge vaultId={snippet.vaultId} always />
          </>
        }
      >
        {description && <p className="wrap-anywhere whitespace-pre-wrap select-text">{description}</p>}
        <HelpText>
          {snippetPackage?.name ?? t('detail.noPackage')} ·{' '}
          {t('detail.modified', { when: formatDate(updatedAt, DATE_AND_TIME) })}
        </HelpText>
      </DetailTitle>
      {viewOnly && <ViewOnlyNotice />}
      <DetailSection title={t('detail.runSection')}>
        <HelpText>{placeText(t, isNote(snippet) ? 'paste' : 'run', target) ?? t('detail.noTargetHint')}</HelpText>
        <div className="mt-1.5 flex flex-col">
          <DetailActions actions={sendingEntries(t, snippet, context)} primaryId={isNote(snippet) ? 'paste' : 'run'} />
        </div>
        {isNote(snippet) && <HelpText>{t('detail.noteHint')}</HelpText>}
      </DetailSection>
      <div className="flex flex-wrap items-start gap-2">
        {/* The script has its own button to copy it. */}
        <DetailActions actions={recordEntries(t, row, context).filter(({ id }) => id !== 'copy')} />
        <Menu
          items={() => moreEntries(t, row, context)}
          trigger={
            <IconButton size="sm" label={t('actions.more')} className="-mt-2">
              <MoreIcon />
            </IconButton>
          }
        />
      </div>
      <DetailSection title={t('detail.script')}>
        <CodeBlock>{script}</CodeBlock>
      </DetailSection>
      {variables.length > 0 && (
        <DetailSection title={t('detail.variables')}>
          <HelpText>{t('detail.variablesHint')}</HelpText>
          <ul className="flex flex-col gap-1">
            {variables.map((variable) => (
              <li key={variable.name} className="flex flex-wrap items-baseline gap-x-2 wrap-anywhere">
                <span className="font-mono">{variable.name}</span>
                {variable.default !== undefined && (
                  <span className="text-sm text-muted">{t('detail.variableDefault', { value: variable.default })}</span>
                )}
              </li>
            ))}
          </ul>
        </DetailSection>
      )}
      {builtins.length > 0 && (
        <DetailSection title={t('detail.builtins')}>
          <HelpText>
            {t('detail.builtinsHint', { names: builtins.map((builtin) => `{{$${builtin}}}`).join(', ') })}
          </HelpText>
        </DetailSection>
      )}
    </DetailFrame>
  )
}
