export { _zvsWizKit } from './kit.ts';
