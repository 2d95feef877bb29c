export { ImportExportPage as Page } from './ImportExportPage.tsx'
