export { AppearancePage as Page } from './AppearancePage.tsx'
