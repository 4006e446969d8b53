export { _zvSetupOpen, _zvSetupShouldShow, _zvSetupWaited, _zvSetupWhenFree } from './first-run/when.ts';
export { _zvsWizAgain, _zvsWizFlow } from './flow.ts';
export {
  _maybeStartTour,
  _zvGuideBarHtml,
  _zvGuideFetch,
  _zvGuideGo,
  _zvGuideHide,
  _zvGuideOpen,
  _zvGuidePaint,
  _zvGuideState,
} from './guide.ts';
export { _zvsWizKit } from './kit.ts';
export { _zvOpenAfterMeeting, _zvOpenAutoWizard, _zvOpenCompWizard, _zvOpenMeetingPrep, _zvOpenPrepTask } from './openers.ts';
