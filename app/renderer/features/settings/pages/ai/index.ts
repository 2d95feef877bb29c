export { AiPage as Page } from './AiPage.tsx'
