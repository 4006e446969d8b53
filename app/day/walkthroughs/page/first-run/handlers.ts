export {
  _TOUR_IDX,
  _TOUR_STEPS,
  _tourDots,
  _zvSetupBack,
  _zvSetupInstall,
  _zvSetupPick,
  _zvSetupRender,
  _zvSetupSkip,
  _zvSetupState,
  _zvSetupStep2,
} from './dialog.ts';
