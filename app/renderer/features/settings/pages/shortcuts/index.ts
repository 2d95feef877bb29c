export { ShortcutsPage as Page } from './ShortcutsPage.tsx'
