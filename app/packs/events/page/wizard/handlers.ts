export { _zvEvSet, _zvEvSetFormat, _zvEvSetGo } from './wizard.ts';
