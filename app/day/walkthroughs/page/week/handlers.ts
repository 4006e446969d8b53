export { _zvsCwAct, _zvsCwActAll, _zvsCwGo, _zvsCwMoveTo, _zvsCwNext, _zvsCwStep } from './close-week.ts';
