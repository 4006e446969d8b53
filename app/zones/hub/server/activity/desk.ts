import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { phrase } from '#core/shared/phrase.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _roomInternalView, hideOwn, isHousekeeping, isPassive, meOf, namedBeside, type Act, type Me } from '../../shared/acts.ts';
import { _roomEngagement, isAnswered, isNew, isQuoteOpen, type Onlooker } from '../../shared/engagement.ts';
import type { ZoneEvent } from '../../shared/room-inbox.ts';
import { _riThread, authorOf } from '../../shared/threads.ts';
import { workWords } from '../../shared/work-acts.ts';
import { isLive, listedFields, type Zone, type ZoneRow } from '../../shared/zone.ts';
import { publishing, zoneActivity, type ZoneDesk } from '../door.ts';
import { newestAt } from './pull.ts';

interface Desk {
  rows: ZoneRow[];
  events: ZoneEvent[];
  /** The same with what the owner replied, which stands on the page among what readers wrote. */
  conversation: ZoneEvent[];
}

function questionOf(zone: Zone, act: Act, questions: Act[]): Partial<ZoneEvent> {
  const root = act.parent || act.at;
  const threadTail = !questions.some(({ parent, at }) => parent === root && at > act.at);
  return { answered: isAnswered(act, zone), threadTail, thread: _riThread(zone, root) };
}

export function makeZoneDesk(app: App): ZoneDesk {
  const { store } = app;

  function me(): Me {
    const config = app.loadConfig();
    return meOf(config, _ownMailIdentity(config));
  }

  function accountName(about = ''): string | undefined {
    const account = about.startsWith('account:') && store.get('company', about.slice('account:'.length));
    return account ? displayName('company', account) : undefined;
  }

  /** A change that was proposed asks nothing more once the owner has applied it, or passed. */
  function isDecided({ formTitle, fields }: Act, { entityId = '' }: Zone): boolean {
    if (formTitle !== 'wz_propose') return false;
    const proposal = store.get('work_zone', entityId)?.proposals?.find(({ key }) => key && key === fields?.['key']);
    return proposal !== undefined && proposal.status !== 'open';
  }

  /** A Work Zone's form as it reads; its fields are for the filing alone. Other features word the acts of their own pages. */
  function wordedAct(act: Act, zone: Zone): Partial<ZoneEvent> {
    const did = app
      .gather('zones')
      .map((hooks) => hooks.actWords?.(act, app))
      .find(Boolean);
    if (did) return { did, text: act.text || act.label };
    if (act.kind === 'request') {
      const others = namedBeside(act, zone.content ?? {});
      return others ? { fields: { To: others } } : {};
    }
    const acctName = accountName(phrase('account:', act.fields?.['accountId']));
    const words = workWords(act, acctName);
    return words ? { ...words, asks: words.asks && !isDecided(act, zone), acctName, formTitle: undefined, fields: undefined } : {};
  }

  function eventsOf(zone: Zone, acts: Act[], { config, me: self }: Onlooker): ZoneEvent[] {
    const { id: roomId, entityType, entityId = '', variant, url, title, entityName } = zone;
    const place = { roomId, roomName: title || entityName || '', entityType: entityType || 'company', entityId, variant, url };
    const own = { ...place, ...(zone.teamZone && { isTheirs: true }), ...(!isLive(zone) && { isDown: true }) };
    const questions = acts.filter(({ kind }) => kind === 'question');
    return acts.map((act) => ({
      ...act,
      ...own,
      name: authorOf(zone, act),
      isNew: isNew(act, zone, self),
      acctName: accountName(act.about),
      ...(isPassive(act) && _roomInternalView(zone, config ?? null, act) && { byOwnSide: true }),
      ...wordedAct(act, zone),
      ...(act.kind === 'question' && questionOf(zone, act, questions)),
      ...(act.kind === 'task' && { taskLabel: act.label || zone.content?.tasks?.find(({ id }) => id === act.taskId)?.label }),
      ...(act.kind === 'quote' && { quoteOpen: isQuoteOpen(act, zone, app.now()), answered: Boolean(zone.quoteHandled?.[act.at]) }),
    }));
  }

  async function work(): Promise<Desk> {
    const onlooker: Onlooker = { config: app.loadConfig(), me: me(), now: app.now() };
    const rows: ZoneRow[] = [];
    const [events, conversation]: [ZoneEvent[][], ZoneEvent[][]] = [[], []];
    await eachInSteps(await store.findLiteSoon('prospect_room', []), ({ id }) => {
      const zone = store.get('prospect_room', id);
      if (!zone || zone.entityType === 'booking') return;
      const acts = (zone.activity ?? []).filter((act) => act && !isHousekeeping(act));
      const said = acts.filter((act) => act.kind === 'reply' || !hideOwn(zone, act, onlooker.me));
      const all = eventsOf(zone, said, onlooker);
      const told = all.filter((_, at) => !hideOwn(zone, said[at], onlooker.me));
      const ofReaders = told.filter(({ byOwnSide }) => !byOwnSide);
      const lastActivityAt = newestAt(ofReaders);
      const listed = Object.fromEntries(listedFields.map((field) => [field, zone[field]]));
      rows.push({
        ...listed,
        id,
        archivedAt: zone.archivedAt ?? '',
        published: isLive(zone),
        lastActivityAt,
        lastActivityName: ofReaders.find(({ at }) => at === lastActivityAt)?.name ?? '',
        ..._roomEngagement(zone, onlooker),
        ...(zone.teamZone && { unanswered: 0 }),
      });
      events.push(told);
      conversation.push(all);
    });
    const sorted = (lists: ZoneEvent[][]): ZoneEvent[] => lists.flat().sort((a, b) => (a.at < b.at ? 1 : -1));
    return { rows, events: sorted(events), conversation: sorted(conversation) };
  }

  // A pricing request closes with time, so the day is part of the version.
  const version = (): string => [store.tableVersion('prospect_room'), app.config.version(), localDay(new Date(app.now()))].join();
  const desk = keptBy(app, 'the desk of zones', version, work);

  return {
    me,
    events: async () => (await desk()).events,
    conversation: async () => (await desk()).conversation,
    async rows() {
      const [activity, features] = [app.use(zoneActivity), app.gather('zones')];
      const described = (row: ZoneRow): ZoneRow =>
        Object.assign({}, row, ...features.map((hooks) => hooks.describe?.(row, app))) as ZoneRow;
      const open = await app.use(publishing).stillOpen();
      const stillOpen = ({ id, published }: ZoneRow): string | undefined =>
        published || !open.size ? undefined : open.get(store.get('prospect_room', id)?.roomToken);
      return (await desk()).rows.map((row) => ({
        ...described(row),
        syncError: activity.syncError(row.id),
        stillOpen: stillOpen(row),
      }));
    },
  };
}
