export { _zvInbADealAgain, _zvInbANewPeople, _zvInbAPeople, _zvInbAScreens, _zvInbAWaiting } from './account.ts';
export { _zvCol2AddPerson, _zvCol2Dismiss, _zvCol2DismissAll, _zvPeopleDismissed } from './new-people.ts';
export { _zvInbAAcct, _zvInbAGo, _zvInbLookOn, _zvInbLookToggle } from './sidebar.ts';
export { _zvInbAStripAgain } from './strip.ts';
