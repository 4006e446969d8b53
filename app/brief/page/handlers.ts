export { _briefFactPrune } from './card/facts.ts';
export { _briefWrite } from './card/section.ts';
export { _briefFactKey } from '../shared/account-brief.ts';
