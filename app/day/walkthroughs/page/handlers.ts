export { _zvsWizKit } from './kit.ts';
export { _zvsHome, _zvsStageOpen, _zvsWizard, _zvsWizCtx, _zvsWizOpen } from './stage.ts';
