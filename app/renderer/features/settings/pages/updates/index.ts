export { UpdatesPage as Page } from './UpdatesPage.tsx'
