/** The rules for what a recipient did with a tracked mail. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { leadScores } from '#book/leads/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { type MailIdentity, _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { _trackOpenSuspect, _trackParseTs } from '#outreach/tracking/shared/open-suspect.ts';
import type { Rule } from '../shared/rule.ts';
import { triggerDefaults } from '../shared/triggers.ts';
import type { EngagementRow, NotProspect, Subject } from './door.ts';
import { _autoExecute } from './engine.ts';
import { _engLoadRules, bySystem, orLog, whoIs } from './rule-book.ts';

/** A scanner that clicked has fetched the pictures too, so its row counts for nothing but a reply. */
export function _engRuleMatches({ trigger }: Rule, row: EngagementRow): boolean {
  if (trigger?.type === 'replied') return row._isReply === true;
  // A reply is no news of the clicks that the answered mail had long ago.
  if (row.clickSuspect || (row._isReply && !row._engsim)) return false;
  if (trigger?.type === 'clicked') return Number(row.clickCount) > 0;
  const least = trigger?.type === 'opened' ? 1 : trigger?.type === 'opened_multi' ? trigger.count || triggerDefaults.count : Infinity;
  return Number(row.openCount) >= least && !_trackOpenSuspect(row);
}

export async function _engResolveEntity({ store, use }: App, { contactId, toKey }: EngagementRow): Promise<Subject | null> {
  const contact = contactId && store.get('contact', contactId);
  if (contact) return { type: 'contact', rec: contact };
  const [known] = toKey ? (await use(addressIndex)()).withAddress(toKey) : [];
  const rec = known && store.get(known.type, known.id);
  return known && rec ? { type: known.type, rec } : null;
}

export async function _engScopeOk(app: App, { entityTypes, sources, minScore }: Rule, person: Subject | null): Promise<boolean> {
  if (!person) return true;
  if (entityTypes?.length && !entityTypes.includes(person.type)) return false;
  const source = firstText(person.rec, 'source').toLowerCase();
  if (sources?.length && !sources.some((wanted) => source.includes(wanted.toLowerCase()))) return false;
  if (!minScore) return true;
  return ((await orLog(app, 'a score could not be worked out', () => app.use(leadScores).scoreOf(person.rec))) ?? 0) >= minScore;
}

/** Tells of each mail why its recipient's opens and clicks don't count; null for a prospect. Made anew for each pass. */
export function guardOf(app: App): (row: EngagementRow, person: Subject | null) => Promise<NotProspect | null> {
  const config = app.loadConfig();
  const own = _ownMailIdentity(config);
  return (row, person) => notProspect(app, config, own, row, person);
}

async function notProspect(
  app: App,
  config: Config,
  own: MailIdentity,
  row: EngagementRow,
  person: Subject | null,
): Promise<NotProspect | null> {
  const record = person?.rec ?? {};
  const addresses = [row.toKey || row.to?.[0], firstText(record, 'email')].flatMap((address) => address?.toLowerCase() || []);
  const domain = addresses[0]?.split('@')[1] ?? '';
  if (addresses.some((address) => own.emails.includes(address))) return { why: 'self', label: 'your own address' };
  if (own.domains.includes(domain)) return { why: 'colleague', label: `a colleague at ${domain}` };
  // A site's address is often copied with its www, and one person may be named by their whole address.
  const ignored = config.engIgnoreDomains
    ?.map((one) => one.toLowerCase().replace(/^www\./, ''))
    .find((one) => one === domain || addresses.includes(one));
  if (ignored) return { why: 'ignored', label: `${ignored.includes('@') ? 'an address' : 'a domain'} you asked to ignore (${ignored})` };
  if (row.via?.toLowerCase() === 'zone_invite' && row.viewerKind && row.viewerKind !== 'buyer')
    return { why: 'zone-team', label: `${row.viewerKind === 'partner' ? 'a partner' : 'your team'} on the zone` };
  for (const test of app.gather('notProspect')) {
    const verdict = await test(row, person, app);
    if (verdict) return verdict;
  }
  const partnerId = firstText(record, 'partnerId');
  return partnerId && partnerId !== firstText(record, 'companyId') ? { why: 'partner', label: 'a partner’s person' } : null;
}

/** Marks the rule on the row before it acts; false when another sync has done so meanwhile. */
async function claim({ store }: App, row: EngagementRow, ruleId: string): Promise<boolean> {
  const stored = row._engsim ? null : store.get('email_track', row.id);
  const fired = [...new Set([...(stored?.firedRules ?? []), ...(row.firedRules ?? [])])];
  if (fired.includes(ruleId)) return false;
  row.firedRules = [...fired, ruleId];
  if (stored) await store.patch('email_track', row.id, { firedRules: row.firedRules }, bySystem);
  return true;
}

async function fire(app: App, rule: Rule, row: EngagementRow, person: Subject | null): Promise<void> {
  const event = rule.trigger?.type ?? 'engagement';
  if (person) await _autoExecute(app, rule, person, event, { subject: row.subject ?? '', replyId: row._replyId });
  if (rule.approve === true) return;
  const who = person && { entityType: person.type, entityId: person.rec.id, who: whoIs(person) };
  const signal = {
    id: newId('sig_', 6),
    kind: event === 'clicked' ? 'click' : event === 'replied' ? 'reply' : 'open',
    trackId: row.id,
    email: row.toKey ?? '',
    subject: row.subject ?? '',
    ruleName: rule.name ?? '',
    contactId: person?.type === 'contact' ? person.rec.id : '',
  } as const;
  await app.store.put('engagement_signal', { ...signal, ...who }, bySystem);
}

async function evaluate(app: App, rules: readonly Rule[], guard: ReturnType<typeof guardOf>, row: EngagementRow): Promise<void> {
  const due = rules.filter((rule) => !row.firedRules?.includes(rule.id) && _engRuleMatches(rule, row));
  if (!due.length) return;
  const person = (await orLog(app, 'a recipient could not be looked up', () => _engResolveEntity(app, row))) ?? null;
  if (_doNotContact(person?.rec)) return;
  const verdict = await orLog(app, 'a recipient could not be judged', () => guard(row, person));
  if (verdict) return app.log(`[engagement] ${row.toKey} opened/clicked — ${verdict.label}, not a prospect; no rule fires`);
  // The service tells again what came before a backup was put back; it was acted on then.
  const latest = Math.max(...[row.lastClickAt, row.lastOpenAt].map((at) => _trackParseTs(at) || 0));
  const isKnown = !row._isReply && latest > 0 && latest < app.store.restoredAt;
  for (const rule of due)
    await orLog(app, `“${rule.name}” failed`, async () => {
      if ((await _engScopeOk(app, rule, person)) && (await claim(app, row, rule.id)) && !isKnown) await fire(app, rule, row, person);
    });
}

export async function _engRulesEval(app: App, rows: readonly EngagementRow[]): Promise<void> {
  const rules = (await orLog(app, 'the rules could not be read', () => _engLoadRules(app))) ?? [];
  const guard = guardOf(app);
  for (const row of rows) {
    await pause();
    await evaluate(app, rules, guard, row);
  }
}
