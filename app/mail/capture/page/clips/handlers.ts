export {
  _clipAddPeople,
  _clipApplyFact,
  _clipCopyToken,
  _clipDelete,
  _clipFilePick,
  _clipFileTo,
  _clipLinkPerson,
  _clipsLoad,
  _zvClipLanded,
} from './actions.ts';
export { _clipsCache, _clipsOpen, _clipsRender, _clipsRenderPairHint } from './screen.ts';
