export { _zvPrivacyDue, _zvPrivacyDueAll, _zvPrivacyDueAsk, _zvPrivacyEraseDue, _zvPrivacyKeep, _zvPrivacyRetention } from './due.ts';
export { _zvPrivacyAsk, _zvPrivacyErase, _zvPrivacyFind, _zvPrivacyOpen, _zvPrivacySave } from './person.ts';
export { _zvPrivacyAllow, _zvPrivacyLoad, _zvPrivacyMount } from './requests.ts';
