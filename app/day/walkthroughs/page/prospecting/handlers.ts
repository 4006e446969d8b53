export { _zvsFxAgain, _zvsFxFilter, _zvsFxGo, _zvsFxPick, _zvsFxStep, _zvsFxTick } from './find-execs.ts';
export { _zvsMlk, _zvsMlkFilter, _zvsMlkGo, _zvsMlkKind, _zvsMlkStep } from './make-list.ts';
export {
  _zvsTl,
  _zvsTlFind,
  _zvsTlGo,
  _zvsTlNumber,
  _zvsTlPeople,
  _zvsTlSize,
  _zvsTlStep,
  _zvsTlTick,
  _zvsTlTickPerson,
} from './target-list.ts';
