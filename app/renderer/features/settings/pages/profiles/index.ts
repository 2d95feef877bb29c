export { ProfilesPage as Page } from './ProfilesPage.tsx'
