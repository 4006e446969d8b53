// What the modules of Work Zones read of the book, and ask of the server.
import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { phrase } from '#core/shared/phrase.ts';
import { tableName } from '#core/shared/records.ts';
import { toolLoops } from '#ai/tools/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { dealRating } from '#book/deals/shared/rating-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { factText, untagged } from '#day/briefs/shared/account-brief.ts';
import { _shareStripInternal, _threadSumClean } from '#mail/inbox/shared/summary-rules.ts';
import { viewerOf } from '../shared/acts.ts';
import { firstOf, openingOf } from '../shared/cut.ts';
import type { AccountThread, ThreadDigest } from '../shared/material.ts';
import { unpublishZone } from '../shared/zone.ts';
import { demoPlans, teammateApprovals, zoneMaterial, type WorkZoneHelpers } from './door.ts';
import { briefOf } from './material/components.ts';

const workZones = tableName('work_zone');
const ratingKeptMs = 30 * 60_000;
const mostDocuments = 60;

type Rating = Awaited<ReturnType<WorkZoneHelpers['_wzDealRating']>>;

export function makeWorkZoneHelpers(app: App): WorkZoneHelpers {
  const { store } = app;
  const material = app.use(zoneMaterial);
  const ratings = new Map<string, { sig: string; at: number; v: Rating }>();
  let isApproving = false;

  async function _wzDealRating({ id, updatedAt, stage }: Partial<Opportunity>): Promise<Rating> {
    if (!id) return undefined;
    const sig = `${updatedAt}|${stage}`;
    const kept = ratings.get(id);
    if (kept?.sig === sig && Math.abs(app.now() - kept.at) < ratingKeptMs) return kept.v;
    const v = await askSelf(app, dealRating, { oppId: id }).catch(() => undefined);
    ratings.set(id, { sig, at: app.now(), v });
    return v;
  }

  async function approve(roomId: string, oks: readonly unknown[]): Promise<void> {
    const rules = app.use(teammateApprovals);
    const [workZone] = await store.find(workZones, { roomId });
    if (!workZone || !rules.todo(workZone, oks).length) return;
    const results = await rules.apply(workZone, oks, app.api);
    // Adding a teammate has saved the record meanwhile.
    const fresh = results.some(({ done }) => done) && store.get(workZones, workZone.id);
    if (fresh) await store.patch(workZones, fresh.id, rules.remember(fresh, results), { actor: 'zone' });
    for (const { added, already, linkSent, error } of results) {
      const outcome = added ? 'added' : already ? 'already on the page' : 'not added';
      app.log(`[work-zone] approved from the email: ${outcome}${linkSent ? ', link sent' : ''}${phrase(' (', error, ')')}`);
    }
  }

  /** A summary is stored under the latest message that it tells of. */
  function summaryOf({ msgs }: AccountThread): string {
    const stored = _shareStripInternal(msgs.map(({ id }) => store.get('thread_summary', `thsum-${id}`)?.summary).findLast(Boolean) ?? '');
    return stored ? _threadSumClean(stored, new Date(app.now())) : openingOf(msgs.at(-1)?.body.replace(/\s+/g, ' ') ?? '', 200);
  }

  function digestOf(thread: AccountThread): ThreadDigest {
    const { subject, msgs } = thread;
    const received = msgs.filter(({ dir }) => dir === 'in');
    const { at = '', from = '', dir: lastDir = 'in' } = msgs.at(-1) ?? {};
    const counts = { count: msgs.length, inCount: received.length, outCount: msgs.length - received.length };
    const lastIn = received.at(-1)?.at ?? '';
    return { subject, at, from, ...counts, lastIn, lastDir, startedAt: msgs[0]?.at ?? '', summary: summaryOf(thread) };
  }

  return {
    _wzDealRating,
    async _teammateOkRun(roomId, oks) {
      if (isApproving) return;
      isApproving = true;
      await approve(roomId, oks).finally(() => (isApproving = false));
    },
    async _wzQuarantine(path) {
      const programs = app.use(systemPrograms);
      const mark = `0083;${Math.floor(app.now() / 1000).toString(16)};zovira;${randomUUID().toUpperCase()}`;
      if (programs.platform === 'darwin') await programs.run('/usr/bin/xattr', ['-w', 'com.apple.quarantine', mark, path]);
    },
    async search({ aiProvider }, system, prompt) {
      if (aiProvider !== 'anthropic' && aiProvider !== 'openai') return undefined;
      const said = await app.use(toolLoops).aiSearch(system, prompt, 700);
      return said.ok ? { ok: said.text !== '', text: said.text, error: '' } : { ok: false, text: '', error: said.error };
    },
    async facts(companyId) {
      const [company, brief] = [store.get('company', companyId), briefOf(app, companyId)];
      const [calls, opps] = await Promise.all([
        material._roomEntityCalls('company', companyId).catch(() => []),
        store.find('opportunity', { companyId }),
      ]);
      const about =
        firstText(company ?? {}, 'companyDescription', 'description') ||
        firstOf(brief?.whatTheyDo, 3)
          .map((fact) => untagged(factText(fact)))
          .join(' ') ||
        brief?.summary ||
        '';
      return {
        company,
        brief,
        calls,
        about,
        draft: app.use(demoPlans).firstDraft({ brief, opps, calls, agenda: [], upcoming: [], now: app.now() }),
      };
    },
    visitsOf({ roomId = '', email = '', name = '' }) {
      const zone = store.get('prospect_room', roomId);
      const is = (given: string | undefined, wanted: string): boolean => wanted !== '' && given?.toLowerCase() === wanted.toLowerCase();
      return (
        zone?.activity?.filter((act) => act?.kind === 'view' && (is(viewerOf(zone, act.ref)?.email, email) || is(act.name, name))).length ??
        0
      );
    },
    async takeDown(id) {
      const workZone = store.get(workZones, id);
      if (!workZone) return;
      const roomId = firstText(workZone, 'roomId');
      if (roomId && !workZone['unpublishedAt']) await askSelf(app, unpublishZone, { id: roomId });
      await store.patch(workZones, id, { unpublishedAt: new Date(app.now()).toISOString() });
    },
    people(accountId) {
      const teams = [store.get('company', accountId), store.get(tableName('org'), 'org_main')] as ({
        accountTeam?: { name?: string }[];
      } | null)[];
      const members = [...teams.flatMap((record) => firstOf(record?.accountTeam, Infinity)), { name: app.loadConfig().userName }];
      return members.filter((member): member is { name: string } => Boolean(member.name));
    },
    async docs(accountId) {
      const documents = await store.findAny('document', { entityId: [accountId], companyId: [accountId] });
      return documents
        .filter((document) => !Reflect.get(document, 'wzHide'))
        .map((document) => ({
          name: firstText(document, 'filename', 'name'),
          kind: document.mimeType ?? '',
          size: document.size ?? 0,
          at: firstText(document, 'uploadedAt', 'createdAt'),
          by: '',
          digest: Reflect.get(document, 'digest') as unknown,
        }))
        .filter(({ name }) => name)
        .toSorted((a, b) => b.at.localeCompare(a.at))
        .slice(0, mostDocuments);
    },
    digestOf,
    emails: async (accountId) => (await material._roomEntityEmails('company', accountId).catch(() => [])).map(digestOf),
    async companyOf(address) {
      const people = (await app.use(addressIndex)()).withAddress(address).filter(({ type }) => type === 'contact');
      return people.map(({ id }) => store.get('contact', id)?.companyId).find(Boolean) ?? '';
    },
  };
}
