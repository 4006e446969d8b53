export { _cmdkCache } from './cache.ts';
export { _cmdkLocalHits } from './local-hits.ts';
export {
  _cmdkAskAI,
  _cmdkClose,
  _cmdkExec,
  _cmdkHover,
  _cmdkItems,
  _cmdkKey,
  _cmdkMove,
  _cmdkOnInput,
  _cmdkRender,
  _cmdkSel,
  _cmdkSeq,
  _cmdkTimer,
  _cmdkWarmCache,
} from './palette.ts';
export { _cmdkOpenContentHit, _cmdkRemoteHits } from './remote-hits.ts';
export { _cmdkStaticItems } from './static-items.ts';
