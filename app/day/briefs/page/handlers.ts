export { _briefPruneFact } from './card/facts.ts';
export { _briefWrite } from './card/section.ts';
export { _briefData, _briefRenderFromCache, _briefRenderPage, _briefTodayGrid } from './morning/brief.ts';
export { skinBrief } from './skin/skin.ts';
export { _zvbJump } from './skin/tiles.ts';
export { _briefFactKey } from '../shared/account-brief.ts';
