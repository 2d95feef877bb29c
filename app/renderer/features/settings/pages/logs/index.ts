export { LogsPage as Page } from './LogsPage.tsx'
