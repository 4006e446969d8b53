// What the owner says in a zone, and takes out of it.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { ownName } from '#core/shared/self.ts';
import { byConsole } from '../../shared/operations.ts';
import type { ZonePayload } from '../../shared/payload.ts';
import { authorOf } from '../../shared/threads.ts';
import { isLive, type Zone } from '../../shared/zone.ts';
import { publishing, rooms, zoneActivity, type Arrival } from '../door.ts';
import { nextBuild } from '../next-build.ts';
import { ownZone, zoneOn } from '../publishing.ts';
import { answeredThere, refuseExpired } from '../readers.ts';
import { sha256 } from '../service/media.ts';
import { turns } from '../turns.ts';
import { actsTurn } from './pull.ts';

function speaker(app: App): string {
  const config = app.loadConfig();
  return ownName(config) || config.userEmail || 'The team';
}

const withoutAnswer = (content: ZonePayload, at: string): ZonePayload => ({
  ...content,
  qa: content.qa?.filter((entry) => entry.at !== at),
});

/** Publishes the answer to the question asked at `at`, in the place of an earlier one unless it is to be the `first`; an empty one withdraws it. */
export async function publishAnswer(app: App, id: string, at: string, a: string, first = false): Promise<void> {
  const asked = zoneOn(app, id).activity?.find((act) => act?.kind === 'question' && act.at === at);
  if (await answeredThere(app, id, asked, a)) return;
  if (a) refuseExpired(app, zoneOn(app, id));
  const change = (content: ZonePayload, zone: Zone): ZonePayload | undefined => {
    const { qa = [] } = content;
    const place = qa.findIndex((entry) => entry.at === at);
    const given = qa[place]?.a;
    if (first && given && given !== a)
      throw new Refusal(`It was answered meanwhile: “${given.slice(0, 80)}”. Open the zone to change that.`);
    const publishedAt = nextBuild(app, content);
    if (!a) return place < 0 ? undefined : { ...withoutAnswer(content, at), publishedAt };
    const question = zone.activity?.find((act) => act?.kind === 'question' && act.at === at);
    if (!question) throw new Refusal('That question is not on this zone any more.');
    // The answer stands after its question, whatever the two clocks say.
    const answeredAt = publishedAt > at ? publishedAt : at;
    const entry = { q: question.text, at, askedBy: authorOf(zone, question), a, name: speaker(app), answeredAt };
    return { ...content, qa: place < 0 ? [...qa, entry] : qa.with(place, entry), publishedAt };
  };
  // Whoever follows the page hears of an answer, and not that one was taken away.
  await app.use(publishing).republish(id, change, { quiet: !a });
}

/** Gives the name that it stands under. What was said at `to` is answered where it was said: readers of the published page may not know of it. */
export async function reply(app: App, id: string, text: string, to?: string): Promise<string> {
  const zone = ownZone(app, id);
  const said = to ? zone.activity?.find((act) => act?.at === to) : undefined;
  if (await answeredThere(app, id, said, text)) return speaker(app);
  if (!isLive(zone)) throw new Refusal('This zone is not published. Publish it again first.');
  refuseExpired(app, zone);
  const [config, name] = [app.loadConfig(), speaker(app)];
  // The same answer to the same words is one that was pressed again, as its confirmation was lost on the way.
  const once = to ? sha256(`${to} ${text}`) : '';
  const { item } = await app.use(rooms)._roomFnCall(config, { op: 'roomReply', room: zone.roomToken, name, text, once });
  // Before its first pull a zone must not look as if it had been pulled.
  if (zone.reread1120) await app.use(zoneActivity)._roomMergeItems(config, zone, { items: [item] });
  return name;
}

/** Gives whether it stays on another page than the published one. */
export async function removeAct(app: App, id: string, at: string, withAnswers: boolean): Promise<boolean> {
  const zone = ownZone(app, id);
  const said = zone.activity?.find((act) => act?.at === at);
  if (withAnswers && isLive(zone)) await publishAnswer(app, id, at, '');
  await app.use(turns)(actsTurn(id), async () => {
    await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomActivityDelete', room: zone.roomToken, at, withAnswers });
    const { activity = [], content } = zoneOn(app, id);
    const left = activity.filter((act) => act?.at !== at && !(withAnswers && act?.kind === 'answer' && act.qid === at));
    await app.store.patch('prospect_room', id, { activity: left, ...(withAnswers && content && { content: withoutAnswer(content, at) }) });
  });
  return answeredThere(app, id, said, '');
}

/** What the owner typed in the agent console becomes the question's published answer. */
export async function adoptConsoleAnswers({ zone, added }: Arrival, app: App): Promise<void> {
  if (zone.teamZone) return;
  for (const { kind, by, qid = '', text = '', at } of added) {
    if (kind !== 'answer' || by !== byConsole) continue;
    await publishAnswer(app, zone.id, qid, text);
    await removeAct(app, zone.id, at, false);
  }
}
