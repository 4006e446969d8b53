export { _zvSetupBack, _zvSetupInstall, _zvSetupPick, _zvSetupRender, _zvSetupSkip, _zvSetupState, _zvSetupStep2 } from './dialog.ts';
