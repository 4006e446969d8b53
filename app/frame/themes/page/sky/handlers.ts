export { _zvSpaceDeep, _zvSpaceHold, _zvSpaceMirror } from './deep.ts';
