export { BackgroundPage as Page } from './BackgroundPage.tsx'
