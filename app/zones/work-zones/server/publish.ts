// Sends a page to the rooms service when it would differ, and keeps all live pages current.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { teammates } from '#team/sync/server/door.ts';
import { publishing, referenced, turns, zoneActivity, type Publication } from '#zones/hub/server/door.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { settled } from '../shared/account-rows.ts';
import { isForPartner, personKey, readersOf } from '../shared/rules.ts';
import type { Published, Swept } from '../shared/routes.ts';
import { isClosedTask } from './closed-task.ts';
import type { Composed, Pass, WorkZones } from './door.ts';
import { touched } from './touched.ts';

const dayMs = 86_400_000;
/** A page whose app is gone for this long lapses. */
const lastsDays = 120;
const renewedDays = 60;
const stuckMs = 10 * 60_000;

/** The readers' entries keep their references from build to build. */
function viewersOf(app: App, zone: WorkZone): Viewer[] {
  const { userEmail: email = '', ...config } = app.loadConfig();
  const kind = isForPartner(zone) ? 'partner' : 'team';
  const readers = [{ name: zone.name ?? '', email: zone.email, title: zone.title ?? '' }, ...readersOf(zone)];
  return [
    ...readers.map((one): Viewer => ({ id: `team:${one.email}`, name: one.name || one.email, email: one.email, role: one.title, kind })),
    ...(email && !readers.some((one) => one.email === personKey(email))
      ? [{ id: 'sender', name: ownName(config), email: personKey(email), kind: 'sender', internal: true }]
      : []),
  ];
}

/** A live page that can't go up now does so with the next sweep; `later` says what will have changed on it. */
export async function orLater(going: Promise<Published>, later: string): Promise<Published> {
  try {
    return await going;
  } catch (error) {
    throw new Refusal(`${reasonOf(error)} ${later} as soon as the service answers.`);
  }
}

type Parts = Pick<WorkZones, 'get' | 'change' | 'all' | 'accountsOf' | 'compose' | 'titleFor' | 'notify' | 'publish' | 'refresh'>;

export function makePublish(
  app: App,
  { get, change, all, accountsOf, compose, titleFor, notify }: Omit<Parts, 'publish' | 'refresh'>,
): Pick<WorkZones, 'publish' | 'refresh'> {
  const { store } = app;
  let sweepingSince = 0;

  async function send(zone: WorkZone, page: Composed): Promise<Partial<WorkZone>> {
    const config = app.loadConfig();
    const stored = store.get('prospect_room', zone.roomId ?? '') ?? (await store.find('prospect_room', { entityId: zone.id }))[0];
    const title = titleFor(zone);
    const expiresAt = new Date(app.now() + lastsDays * dayMs).toISOString();
    const publication: Publication = {
      payload: {
        title,
        zoneKind: 'work',
        companyName: firstText(config, 'companyName', 'orgName'),
        sharedBy: { name: ownName(config), company: firstText(config, 'companyName', 'orgName'), email: config.userEmail ?? '' },
        viewers: referenced(viewersOf(app, zone), stored?.content?.viewers ?? {}),
        blocks: page.blocks,
        work: page.work,
      },
      expiresAt,
      // The reader hears of changes by the page's own mails.
      quiet: true,
      fields: {
        id: stored?.id,
        entityType: 'work_zone',
        entityId: zone.id,
        entityName: zone.partnerName || zone.name || zone.email,
        title,
        variant: 'work',
        expiresAt,
      },
    };
    for (const hooks of app.gather('workZones')) await hooks.beforePublish?.(publication, page, app);
    const { zone: room } = await app.use(publishing).publish(publication);
    return { roomId: room.id, url: room.url, publishedAt: room.publishedAt, expiresAt, unpublishedAt: undefined, pageHash: page.hash };
  }

  /** A page that went up without what its readers did a moment ago would take it from before their eyes. */
  async function heardMore(room: Zone): Promise<boolean> {
    const merged = await app.use(zoneActivity)._roomPullMerge(app.loadConfig(), room);
    return merged.ok && merged.added.length > 0;
  }

  /** The task that asks the owner to apply a proposal is done once the deal is as it asks. */
  async function closeTasks(before: WorkZone, { proposals = [] }: WorkZone): Promise<void> {
    const open = new Set(before.proposals?.flatMap(({ status, taskId }) => (status === 'open' && taskId) || []));
    const done = { status: 'done', completedAt: new Date(app.now()).toISOString() };
    for (const { status, taskId = '' } of proposals)
      if (status === 'accepted' && open.has(taskId) && !isClosedTask(app)(taskId))
        await store.patch('activity', taskId, done, { actor: 'system' });
  }

  async function build(id: string, why: string, force: boolean, pass?: Pass): Promise<Published> {
    const before = get(id);
    if (!before) throw new Error('This Work Zone is not on file any more.');
    const room = store.get('prospect_room', before.roomId ?? '');
    const isUp = room !== null && isLive(room) && !before.unpublishedAt;
    // A page that was taken down comes back only when somebody asks for it.
    if (!force && before.roomId && !isUp)
      return { unchanged: true, accounts: (await accountsOf(before)).length, blocks: 0, url: before.url ?? '', roomId: before.roomId };
    let page = await compose(before, pass ?? { known: new Map(), fresh: force });
    const asItIs = (): Published => ({
      unchanged: true,
      accounts: page.work.accounts?.length ?? 0,
      blocks: page.blocks.length,
      url: before.url ?? '',
      roomId: before.roomId ?? '',
    });
    const lasts = Date.parse(before.expiresAt ?? '') - app.now() > renewedDays * dayMs;
    if (isUp && lasts && before.pageHash === page.hash) {
      const { mergedUntil } = page.changes;
      // What changes on the account from now on is news again.
      if (mergedUntil) await change(before, () => ({ mergedUntil }));
      return asItIs();
    }
    if (isUp && (await heardMore(room))) page = await compose(get(id) ?? before, { known: new Map() });
    const now = get(id) ?? before;
    // Somebody took it down meanwhile.
    if (now.unpublishedAt && now.unpublishedAt !== before.unpublishedAt) return asItIs();

    const sent = await send(now, page);
    const zone = await change(before, ({ proposals }) => ({
      ...sent,
      ...page.changes,
      proposals: proposals?.map((one) =>
        settled(one, page.accounts.find(({ cid }) => cid === one.cid)?.facts.opps ?? [], isClosedTask(app)),
      ),
    }));
    await closeTasks(now, zone);
    const { accounts, blocks } = asItIs();
    app.log(`[work-zone] published for ${zone.email} (${why}): ${accounts} accounts, ${blocks} blocks`);
    return { unchanged: false, accounts, blocks, url: zone.url ?? '', roomId: zone.roomId ?? '' };
  }

  /** One build at a time for each page, or an older one could go up last. */
  const inTurn = (id: string, why: string, force: boolean, pass?: Pass): Promise<Published> =>
    app.use(turns)(`work zone ${id}`, () => build(id, why, force, pass));

  /** The number of accounts of a page on which nothing changed; nothing where something did. */
  async function concerned(zone: WorkZone, changed: ReadonlySet<string>): Promise<number | undefined> {
    const accounts = (await accountsOf(zone)).map(({ cid }) => cid);
    const ids = [zone.id, ...accounts, ...Object.keys(zone.snap ?? {})];
    return ids.some((id) => changed.has(id)) ? undefined : accounts.length;
  }

  async function refreshed(zone: WorkZone, why: string, changed: ReadonlySet<string>, pass: Pass): Promise<Swept['zones'][number]> {
    const { id, email } = zone;
    // After a write only the pages that it concerns are built; the sweep on a timer builds all.
    const untouched = why === 'record changed' ? await concerned(zone, changed) : undefined;
    if (untouched !== undefined) return { id, email, unchanged: true, accounts: untouched };
    try {
      const { unchanged, accounts } = await inTurn(id, why, false, pass);
      return { id, email, unchanged, accounts };
    } catch (error) {
      app.log(`[work-zone] refresh failed for ${email}: ${reasonOf(error)}`);
      return { id, email, error: reasonOf(error).slice(0, 200) };
    }
  }

  async function mailed({ id, email }: WorkZone): Promise<boolean> {
    try {
      // In the page's turn, or a build that is going on would note its changes as older than this mail.
      return (await app.use(turns)(`work zone ${id}`, () => notify({ id }))).sent;
    } catch (error) {
      app.log(`[work-zone] update email failed for ${email}: ${reasonOf(error)}`);
      return false;
    }
  }

  async function sweep(why: string): Promise<Swept> {
    for (const hooks of app.gather('workZones')) {
      try {
        await hooks.beforeSweep?.(app);
      } catch (error) {
        app.log(`[work-zone] the pages' accounts could not follow: ${reasonOf(error)}`);
      }
    }
    const swept = { looked: 0, refreshed: 0, mailed: 0, zones: [] as Swept['zones'] };
    const pass: Pass = { known: new Map() };
    const changed = new Set(app.use(touched));
    app.use(touched).clear();
    for (const zone of all()) {
      if (!zone.roomId || zone.unpublishedAt || app.use(teammates).hasLeft(zone.email)) continue;
      await pause();
      swept.looked += 1;
      const one = await refreshed(zone, why, changed, pass);
      swept.zones.push(one);
      if (one.error !== undefined) continue;
      if (!one.unchanged) swept.refreshed += 1;
      if (await mailed(zone)) swept.mailed += 1;
    }
    return swept;
  }

  return {
    publish: ({ id }, why, force = false) => inTurn(id, why, force),
    async refresh(why = 'sweep') {
      if (sweepingSince && Math.abs(app.now() - sweepingSince) < stuckMs)
        return { looked: 0, refreshed: 0, mailed: 0, zones: [], busy: true };
      const since = (sweepingSince = app.now());
      try {
        return await sweep(why);
      } finally {
        // A sweep that was taken for stuck must not end the one that followed it.
        if (sweepingSince === since) sweepingSince = 0;
      }
    },
  };
}
