import { provide, type ServerFeature } from '#core/server/feature.ts';
import { recordTypeOf } from '../shared/triggers.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { dropTasks, mailTurns, makeMailTurns, ownActions, pointlessAfter } from './actions.ts';
import { answerRules } from './answer-rules.ts';
import { outreachBehaviours } from './behaviours.ts';
import { _fieldSweepTick, sweeping, touchService, watchLapses } from './clock.ts';
import { duplicateSweeps, engagementJudge, firstRules, rules } from './door.ts';
import { answerDrafts, answering, autoRespond } from './drafts.ts';
import { makeDuplicateSweeps, sweepTick } from './duplicate-sweeps.ts';
import { _engResolveEntity, _engRuleMatches, _engRulesEval, _engScopeOk, guardOf } from './engagement-rules.ts';
import { _autoEvalEvent, lines, raiseFor } from './engine.ts';
import { backfill, scanBackfill } from './own-side.ts';
import { askedAbout, followWaiting, makeAskedAbout, waitingApprovals } from './pending-views.ts';
import { followFieldNames } from './renamed.ts';
import { bySystem, makeRulesFor, rulesFor, seedRules } from './rule-book.ts';
import { tryUnsent } from './unsent.ts';

const minute = 60_000;

export const automations: ServerFeature = {
  services: [
    touchService,
    provide(rulesFor, makeRulesFor),
    provide(duplicateSweeps, makeDuplicateSweeps),
    provide(firstRules, (app) => () => seedRules(app)),
    provide(engagementJudge, (app) => ({
      matches: _engRuleMatches,
      personOf: (row) => _engResolveEntity(app, row),
      allows: async (rule, person) => !_doNotContact(person?.rec) && _engScopeOk(app, rule, person),
      guard: () => guardOf(app),
    })),
    provide(lines, () => new Map()),
    provide(mailTurns, makeMailTurns),
    provide(askedAbout, makeAskedAbout),
    provide(sweeping, () => new Set<string>()),
    provide(answering, () => new Set<string>()),
    provide(rules, (app) => ({
      _autoEvalEvent: (...event) => _autoEvalEvent(app, ...event),
      _engRulesEval: (rows) => _engRulesEval(app, rows),
    })),
  ],
  routes: [...answerRules, ...answerDrafts],
  ruleActions: ownActions,
  behaviours: outreachBehaviours,
  mail: { onInbound: autoRespond },
  async onTypeRemoved(type, { store }) {
    for (const rule of store.getAll('automation'))
      if (rule.enabled && recordTypeOf(rule) === type) await store.patch('automation', rule.id, { enabled: false }, bySystem);
  },
  // What waited for a yes on a record that is gone is counted no more.
  wiping: { after: (app) => waitingApprovals(app) },
  onFieldsRenamed: (type, names, app) => followFieldNames(app, type, names),
  tables: {
    unaudited: ['automation_run', 'automation_state', 'automation_mark', 'automation_unsent'],
    indexed: { automation_mark: ['ruleId'], contact: ['hot'], lead: ['hot'] },
  },
  onWrite(write, app) {
    followWaiting(write, app);
    const [raised, isPointless] = [raiseFor(write, app), pointlessAfter(write)];
    return isPointless ? Promise.all([raised, dropTasks(app, write.record.id, isPointless)]) : raised;
  },
  start(app) {
    app.every('the scheduled rules', 5 * minute, () => _fieldSweepTick(app));
    app.every('the sweeps for duplicates', 5 * minute, () => sweepTick(app));
    app.every('the actions that wait for a connection', 2 * minute, () => tryUnsent(app));
    app.after('what the user’s own side set off', 2 * minute, () => backfill(app));
    app.after('what mail scanners set off', 2 * minute, () => scanBackfill(app));
    app.after('the rules for silence and late tasks', 3 * minute, () => watchLapses(app));
    app.every('the rules for silence and late tasks', 60 * minute, () => watchLapses(app));
  },
};
