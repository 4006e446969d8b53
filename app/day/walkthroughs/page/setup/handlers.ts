export { _zvsBk, _zvsBkGo, _zvsBkRun, _zvsBkSched, _zvsBkStep } from './backup.ts';
export { _zvsMl, _zvsMlGo, _zvsMlMs, _zvsMlProv, _zvsMlSettings, _zvsMlStep, _zvsMlTest, _zvsMlVia } from './mail.ts';
export { _zvsTg, _zvsTgGo, _zvsTgPeriod, _zvsTgStep } from './targets.ts';
