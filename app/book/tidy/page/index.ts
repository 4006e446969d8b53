import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';

const screen: Loader<typeof import('./screen.ts')> = loader(() => import('./screen.ts'));
const ofScreen = ['_zvTidyApply', '_zvTidyLogLoad', '_zvTidyOpen', '_zvTidyScan', '_zvTidyTab', '_zvTidyTickAll'] as const;
const rules: Loader<typeof import('./rules.ts')> = loader(() => import('./rules.ts'));
const ofRules = [
  '_zvTidyRuleAcctPick',
  '_zvTidyRuleAcctSearch',
  '_zvTidyRuleActionChange',
  '_zvTidyRuleDelete',
  '_zvTidyRuleSave',
  '_zvTidyRuleSwitch',
  '_zvTidyRulesLoad',
  '_zvTidyWatchSet',
] as const;
const runs: Loader<typeof import('./runs.ts')> = loader(() => import('./runs.ts'));
const ofRuns = ['_zvTidyAutoPoll', '_zvTidyUndo'] as const;

type Own = LaterOf<typeof screen, (typeof ofScreen)[number]> &
  LaterOf<typeof rules, (typeof ofRules)[number]> &
  LaterOf<typeof runs, (typeof ofRuns)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ ...later(screen, ofScreen), ...later(rules, ofRules), ...later(runs, ofRuns) });
