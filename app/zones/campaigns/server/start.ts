// Starts the series of a zone, or starts it anew with other choices.
import type { App } from '#core/server/app.ts';
import type { Refused } from '#core/shared/route.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { campaignId, type Campaign, type StartOptions, type Step, type Track } from '../shared/campaign.ts';
import { isLens } from '../shared/plan.ts';
import { flushCancel } from './cloud.ts';
import { scanCase, scanSignals } from './signals.ts';
import { lettersFor, type Letters } from './letters.ts';
import { sentBefore } from './sent.ts';
import { keepTexts, summarise, textsOf, type Texts } from './texts.ts';
import { stopTrack, takeBack, takeLetters, trackOf } from './tracks.ts';
import { campaignTurns, passSoon } from './turns.ts';
import { change, eligible, notEligible, people, world, type World } from './world.ts';
import { campaignOf, changed, refusal, titleOf, type Changed } from './campaigns.ts';

type Choices = Pick<Campaign, 'mode' | 'via' | 'productId' | 'productName' | 'industry'>;

function choicesOf(options: StartOptions, { products, theirIndustry }: World): Choices {
  const product = products.find(({ id, name }) => options.productId && (id || name) === options.productId);
  return {
    mode: options.mode === 'auto' ? 'auto' : 'approve',
    via: options.via === 'relay' ? 'relay' : 'own',
    productId: product ? product.id || product.name || '' : '',
    productName: (product?.name ?? options.productName ?? '').trim().slice(0, 80),
    industry: (options.industry ?? theirIndustry).slice(0, 80),
  };
}

type Person = ReturnType<typeof people>[number];
/** Somebody on the zone: whether they are to be on the series, and what they are written. */
interface Plan {
  person: Person;
  on: boolean;
  /** Why they may not be written to. */
  why: string;
  letters?: Letters;
  /** The mails of an earlier series that they had. */
  had: Step[];
}

/** Each with the side that the owner chose for them, else that of before. */
function peopleWithSides(zone: Zone, before: Campaign | null, { lens }: StartOptions): Person[] {
  return people(zone).map((person) => {
    const track = before && Object.hasOwn(before.tracks, person.ref) ? before.tracks[person.ref] : undefined;
    const asked = lens?.[person.ref];
    return { ...person, lens: isLens(asked) ? asked : (track?.lens ?? person.lens) };
  });
}

interface Start {
  zone: Zone;
  texts: Texts;
  choices: Choices;
  restart: boolean;
  at: string;
}
/** Puts whoever is planned on the series, and takes off the others. */
function follow(campaign: Campaign, plans: readonly Plan[], { zone, texts, choices, restart, at }: Start): void {
  const isOtherWay = campaign.via !== choices.via || campaign.mode !== choices.mode || restart;
  Object.assign(campaign, choices, { status: 'active', seen: people(zone).map(({ ref }) => ref), writtenFor: zone.publishedAt });
  delete campaign.stoppedAt;
  delete campaign.stopReason;
  if (!campaign.startedAt || restart) campaign.startedAt = at;
  keepTexts(campaign, texts);
  for (const { person, on, letters, had } of plans) {
    const known = trackOf(campaign, person);
    if (!on && known?.status === 'active') stopTrack(campaign, known, 'taken off the campaign');
    if (!letters) continue;
    const track: Track = { steps: had, startedAt: at, ...known, ...person, status: 'active', stopReason: '' };
    delete track.stoppedAt;
    if (restart) delete track.startedAt;
    campaign.tracks[person.ref] = track;
    for (const step of isOtherWay ? track.steps : []) takeBack(campaign, track, step);
    takeLetters(campaign, track, letters);
    if (known) continue;
    scanSignals(campaign, zone, track, true, at);
    scanCase(campaign, zone, track, true, at);
  }
}

export async function start(
  app: App,
  roomId: string,
  options: StartOptions,
): Promise<(Changed & { skipped: { name: string; why: string }[] }) | Refused> {
  return app.use(campaignTurns)(roomId, async () => {
    const { store } = app;
    const zone = store.get('prospect_room', roomId);
    if (!zone) return refusal('zone not found');
    if (!eligible(zone, app)) return refusal(notEligible);
    const [around, before] = [world(app, zone), campaignOf(app, roomId)];
    const choices = choicesOf(options, around);
    const texts: Texts = { id: campaignId(roomId), sums: {}, fit: {}, ...(before && textsOf(before)), ...choices };
    await summarise(app, texts, zone);
    const plans: Plan[] = [];
    for (const person of peopleWithSides(zone, before, options)) {
      const on = options.refs ? options.refs.includes(person.ref) : person.kind === 'buyer';
      const why = on ? await whyNoMail(app, person.email) : '';
      const had = sentBefore(app, roomId, person.ref);
      plans.push({ person, on, why, had, ...(on && !why && { letters: await lettersFor(app, texts, around, zone, person) }) });
    }

    const at = new Date(app.now()).toISOString();
    if (campaignOf(app, roomId)?.stoppedAt !== before?.stoppedAt)
      return refusal('The series was stopped while it was being written. Build it again to start it.');
    if (!before) {
      const empty = { tracks: {}, signals: {}, _cancel: [] };
      await store.put('zone_campaign', { ...texts, ...choices, roomId, status: 'active', ...empty, createdAt: at }, { actor: 'system' });
    }
    const restart = options.restart === true;
    await change(app, roomId, (campaign) => follow(campaign, plans, { zone, texts, choices, restart, at }));
    await flushCancel(app, roomId);
    const now = campaignOf(app, roomId)!;
    const active = Object.values(now.tracks).filter(({ status }) => status === 'active').length;
    app.log(`[campaign] started for ${titleOf(zone).slice(0, 60)}: ${active} people, ${now.mode}`);
    if (now.mode === 'auto') app.use(passSoon)();
    return { ...changed(now), skipped: plans.flatMap(({ person: { name }, why }) => (why ? { name, why } : [])) };
  });
}
