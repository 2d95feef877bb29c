import { useTranslation } from 'react-i18next'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { ExportBackup } from './ExportBackup.tsx'
import { ImportSection } from './ImportSection.tsx'

export function ImportExportPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.importExport')}>
      <ImportSection />
      <ExportBackup />
    </PageFrame>
  )
}
