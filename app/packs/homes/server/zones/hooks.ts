// How the pack takes part in the life of zones.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZoneHooks } from '#zones/hub/server/door.ts';
import type { PublishBody, ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { teammates } from '#team/sync/server/door.ts';
import { isKeyElsewhere, keptElsewhere } from '#zones/links/shared/page-links.ts';
import { _bzInspectionsFile, addReportPages, _bzInspectionsMerge } from '../inspections/filing.ts';
import { landSellerActs } from '../sellers/publish.ts';
import { _zaVerb } from '../../shared/zone-signals.ts';
import { homesContent } from './page-content.ts';
import { _bzQuestionsFile, _bzQuestionText, landInterest, makeLabelFor } from './questions.ts';

async function addHomes(
  app: App,
  payload: ZonePayload,
  { entityType, entityId }: PublishBody,
  published: ZonePayload | undefined,
  bake: boolean,
): Promise<void> {
  const zone = entityType === 'buyer_zone' ? app.store.get('buyer_zone', entityId) : null;
  if (!zone) return;
  Object.assign(payload, await homesContent(app, app.loadConfig(), zone, published, { bake }));
  payload.requireSignIn = zone.signIn === true;
}

/** Of a question about one home, which one: the page shows many. */
function askedAbout({ kind, about = '' }: Act, app: App): string {
  const id = kind === 'question' && about.startsWith('listing:') && about.slice('listing:'.length);
  return id ? phrase('asked about ', makeLabelFor(app)(id).label) : '';
}

const inviteWords = new Map([
  ['buyer_zone', 'one live page for your search: the homes, your showings, and a place to ask questions.'],
  ['seller_zone', 'one live page on the sale of your home, and a place to ask questions.'],
]);

export const zoneHooks: ZoneHooks = {
  ownPages: {
    buyer: { entityType: 'buyer_zone', about: ['buyer_zone'] },
    seller_zone: { entityType: 'seller_zone', about: ['on_market', 'property'] },
  },
  async beforePublish({ payload, fields }, body, app) {
    if (body.entityType !== 'buyer_zone') return;
    const zone = app.store.get('buyer_zone', body.entityId);
    // The page's key stays with whoever published it, and its buyers hold those links.
    const { knownMembers, ownInstalls } = app.use(teammates);
    if (zone?.zoneUrl && !zone.roomToken && !zone.unpublishedAt && !fields.id && isKeyElsewhere(zone, app.loadConfig(), knownMembers()))
      throw new Refusal(keptElsewhere(zone, 'this Rudi Zadu', ownInstalls()));
    await addHomes(app, payload, body, app.store.get('prospect_room', fields.id ?? '')?.content, true);
    await _bzInspectionsFile(app, body.entityId, payload.blocks ?? []);
    if (payload.blocks?.some(({ kind }) => kind === 'bz_inspections')) _bzInspectionsMerge(app, payload, body.entityId);
    addReportPages(app, payload);
  },
  actWords: (act, app) => _zaVerb(act) || askedAbout(act, app),
  inviteWords: ({ entityType = '' }) => inviteWords.get(entityType),
  beforePreview: (payload, stored, app, body) => addHomes(app, payload, body, stored?.content, false),
  async onActs({ zone, added, news }, app) {
    if (zone.entityType === 'seller_zone') return landSellerActs(app, zone, added);
    if (zone.entityType !== 'buyer_zone') return;
    await landInterest(app, zone, added);
    const isQuestion = ({ kind }: Act): boolean => kind === 'question';
    const questions = added.filter(isQuestion);
    if (!questions.length) return;
    await _bzQuestionsFile(app, zone, questions);
    await _bzQuestionText(app, app.loadConfig(), zone as Zone, news.filter(isQuestion));
  },
};
