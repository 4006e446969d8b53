export { _zvsCwAct, _zvsCwActAll, _zvsCwGo, _zvsCwMoveTo, _zvsCwNext, _zvsCwNextAll, _zvsCwStep } from './close-week.ts';
