import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useSessionsUi } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { NewSessionButton } from '../../workspace/NewSessionMenu.tsx'
import { openJoinShare } from '../../workspace/share/shares.ts'
import { ActiveSessions } from './ActiveSessions.tsx'
import { useSessionRows } from './queries.ts'
import { HistoryTools, SessionHistory } from './SessionHistory.tsx'

export function SessionsScreen() {
  const { t } = useTranslation('sessions')
  const view = useSessionsUi((ui) => ui.view)
  const rows = useSessionRows()
  const [search, setSearch] = useState('')
  return (
    <div className="flex size-full flex-col">
      <ScreenHeader
        title={t('title')}
        actions={
          <>
            <Button onClick={openJoinShare}>{t('join')}</Button>
            <NewSessionButton />
          </>
        }
        toolbar={
          <>
            <SegmentedControl
              aria-label={t('view.label')}
              value={view}
              options={[
                { value: 'active', label: t('view.active', { count: rows.length }) },
                { value: 'history', label: t('view.history') },
              ]}
              onChange={(chosen) => useSessionsUi.setState({ view: chosen })}
            />
            {view === 'history' && <HistoryTools search={search} onSearch={setSearch} />}
          </>
        }
      />
      {view === 'history' ? <SessionHistory search={search} /> : <ActiveSessions rows={rows} />}
    </div>
  )
}
