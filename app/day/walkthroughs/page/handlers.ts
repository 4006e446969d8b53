export { _zvsWizAgain, _zvsWizFlow } from './flow.ts';
export { _zvsWizKit } from './kit.ts';
