// What is on file about a project, for the page of its customer.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _rbId } from '#zones/builder/shared/blocks.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { approvalId, approvalsFrom, projectTypes, type Photo, type ProjectType, type Tick } from '../shared/project.ts';

const projects = tableName('project');
const most = { contacts: 40, photos: 8, projects: 40, lines: 8 };

export interface Gathered extends Record<ProjectType, AnyRecord[]> {
  project: AnyRecord;
  client?: Company | undefined;
  contacts: Contact[];
}

async function recordsOf(
  { store }: App,
  type: ProjectType,
  { id, name }: { id: string; name: string },
  linked: Set<string>,
): Promise<AnyRecord[]> {
  const isOf = (project: unknown): boolean => project === id || (name !== '' && comparable(project) === name);
  const rows = await store.findLiteSoon(tableName(type), ['project', 'projectId']);
  const own = rows.filter((row) => linked.has(row.id) || row.projectId === id || isOf(row.project));
  const ids = own.map((row) => row.id);
  return store.findLeanIds(tableName(type), ids).filter((record) => !isUnderReview(record));
}

/** The customer whom a project points at, a company or a person. One who was picked stands there by name, with the reference beside it. */
function clientIdOf(project: object): string {
  const picked = ['clientIdRef', 'clientRef'].map((field) => readRef(firstText(project, field))).find((ref) => ref);
  return picked?.[1] ?? firstText(project, 'clientId', 'companyId');
}

/** The project's name as its records bear it; none where another job has the same, for their customers must not see each other's. */
async function ownName({ store }: App, project: AnyRecord): Promise<string> {
  const name = comparable(firstText(project, 'name'));
  const all = await store.findLiteSoon(projects, ['name']);
  return all.some((other) => other.id !== project.id && comparable(other.name) === name) ? '' : name;
}

async function clientOf(app: App, project: AnyRecord): Promise<Company | undefined> {
  const id = clientIdOf(project);
  const name = firstText(project, 'client');
  const found = id || (name && (await app.use(companies).index()).named(name));
  return (found && app.store.get('company', found)) || undefined;
}

/** Null where there is no such project. */
export async function gather(app: App, projectId: string): Promise<Gathered | null> {
  const { store } = app;
  const project = store.get(projects, projectId.slice(0, 80));
  if (!project) return null;
  const linked = new Set(store.getLinked(project.id));
  const named = { id: project.id, name: await ownName(app, project) };
  const [client, ...lists] = await Promise.all([
    clientOf(app, project),
    ...projectTypes.map((type) => recordsOf(app, type, named, linked)),
  ]);
  const people = [...store.findLeanIds('contact', [...linked]), ...(client ? await store.find('contact', { companyId: client.id }) : [])];
  const contacts = [...new Map(people.map((one) => [one.id, one])).values()].filter((one) => !isUnderReview(one)).slice(0, most.contacts);
  const byType = Object.fromEntries(projectTypes.map((type, at) => [type, lists[at] ?? []])) as Record<ProjectType, AnyRecord[]>;
  return { project, client, contacts, ...byType };
}

/** The newest pictures that were filed on the project or on its daily logs. */
export async function photosFor({ store }: App, { project, daily_log: logs }: Pick<Gathered, 'project' | 'daily_log'>): Promise<Photo[]> {
  const filed = await store.findAny('document', { entityId: [project.id, ...logs.map(({ id }) => id)] });
  const whenOf = (document: object): string => firstText(document, 'createdAt', 'uploadedAt');
  return filed
    .filter(({ mimeType }) => /^image\//i.test(mimeType ?? ''))
    .toSorted((a, b) => whenOf(b).localeCompare(whenOf(a)))
    .slice(0, most.photos)
    .map(({ id, filename }) => ({ id, filename: filename?.slice(0, 160) || 'Photo' }));
}

/** The last that was said of each step, by its id. */
type Ticks = Readonly<Record<string, Tick>>;

const decided = {
  change_order: /\b(?:approved|declined|rejected|void|cancell?ed|closed|completed?)\b/i,
  bid: /\b(?:accepted|won|awarded|lost|declined|rejected|withdrawn|closed)\b/i,
};
/** What is still to come, as in "To be approved" or "Not accepted yet". */
const toCome = /\b(?:to be|not yet) \w+|\bnot \w+ yet\b/gi;

export function isUndecided(type: 'change_order' | 'bid', record: object): boolean {
  const state = type === 'bid' ? firstText(record, 'status', 'outcome') : firstText(record, 'status');
  return !decided[type].test(state.slice(0, 40).replace(toCome, ''));
}

/** Carries out what readers approved; `offered` are the steps of their page, by id, as they read there. Gives the records that it changed. */
export async function applyApprovals({ store, now }: App, taskState: Ticks, offered: ReadonlyMap<string, string>): Promise<string[]> {
  const approvals = approvalsFrom(Object.fromEntries(Object.entries(taskState).filter(([taskId]) => offered.has(taskId))));
  const why = { actor: 'zone', reason: 'project-zone-approval' };
  const changed: string[] = [];
  for (const type of ['change_order', 'bid'] as const)
    for (const { id, at, name } of approvals[type]) {
      const record = store.get(tableName(type), id);
      if (!record || !isUndecided(type, record)) continue;
      const day = _cfDayOf(at) || localDay(new Date(now()));
      const signer = name ? `${name} (Project Zone)` : 'Approved in the Project Zone';
      // The price may have changed since the page was published.
      const price = / — (-?\$[\d,.]+)$/.exec(offered.get(approvalId(type, id)) ?? '')?.[1];
      const otherPrice = price && price !== amountOf(record) ? `, for ${price}` : '';
      const signedBy = firstText(record, 'signedBy') || signer + otherPrice;
      const fields =
        type === 'bid'
          ? { status: 'Accepted', outcome: firstText(record, 'outcome') || 'Won', decisionDate: day, ...(otherPrice && { signedBy }) }
          : { status: 'Approved', approvedDate: day, signedBy };
      await store.patch(tableName(type), id, fields, why);
      changed.push(`${type}:${id}`);
    }
  return changed;
}

const dayOf = (written: string): string => _cfDayOf(written) || readDay(written);

/** What names no day, such as "Spring 2027", stays as it is written. */
function shownDay(written: string): string {
  const day = dayOf(written);
  return day ? new Date(`${day}T12:00`).toLocaleDateString('en-US', { month: 'short', day: 'numeric', year: 'numeric' }) : written;
}

function lineOf(project: object): string {
  const finish = firstText(project, 'targetCompletion');
  const parts = [
    firstText(project, 'name').slice(0, 120),
    firstText(project, 'phase', 'status').slice(0, 40),
    finish && `finish ${shownDay(finish)}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

function amountOf(record: object): string {
  const amount = readAmount(firstText(record, 'amount', 'total', 'price', 'cost'));
  return amount === undefined ? '' : fullMoney(amount);
}

/** Short, so that it gives nothing away of a line that was taken out before the page went to the customer. */
const hashOf = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 8);

const asks = { change_order: 'Approve the change', bid: 'Approve the estimate' } as const;

/** The steps by which the customer approves what is still open. */
function approvalSteps(gathered: Gathered): BlockRow[] {
  return (['change_order', 'bid'] as const).flatMap((type) =>
    gathered[type]
      .filter((record) => isUndecided(type, record))
      .map((record) => {
        const label = [`${asks[type]}: ${displayName(type, record)}`, amountOf(record)].filter(Boolean).join(' — ');
        return { id: approvalId(type, record.id), label, made: hashOf(label), due: '', done: false };
      }),
  );
}

/** The page that a project's customer gets at first. A text with nothing to tell yet is not shown until there is something. */
export function projectBlocks(gathered: Gathered): Block[] {
  const { project, daily_log: logs, punch_item: punches, inspection: inspections } = gathered;
  const block = (kind: string, title: string, more: Partial<Block>): Block => ({ id: _rbId(), kind, title, audIds: [], ...more });
  const text = (kind: string, title: string, body: string): Block => block(kind, title, { body, made: { as: title, hash: hashOf(body) } });
  const list = (lines: string[][]): string => lines.map((parts) => `- ${parts.filter(Boolean).join(' · ')}`).join('\n');
  const permit = firstText(project, 'permitNumber');
  const checks = inspections.map((one) => [
    displayName('inspection', one),
    shownDay(firstText(one, 'scheduledDate')),
    firstText(one, 'status'),
  ]);
  const days = logs
    .map((log) => ({ day: firstText(log, 'logDate', 'date', 'createdAt'), work: firstText(log, 'workDone', 'notes', 'name') }))
    .toSorted((a, b) => dayOf(b.day).localeCompare(dayOf(a.day)))
    .slice(0, most.lines)
    .map(({ day, work }) => `**${shownDay(day)}**\n${work}`);
  const rows = approvalSteps(gathered);
  return [
    text('overview', 'Where the job stands', lineOf(project)),
    block('tasks', 'Waiting on you', { rows, brought: rows.flatMap(({ id }) => id ?? []) }),
    text('section', 'Daily log', days.join('\n\n')),
    text('section', 'Punch list', list(punches.map((one) => [displayName('punch_item', one), firstText(one, 'status')]))),
    text('section', 'Permits and inspections', list([...(permit ? [[`Permit ${permit}`]] : []), ...checks])),
    block('docs', 'Site photos', { tab: 'Site photos', rows: [] }),
  ];
}

const agreed = /(?<!\bnot )\b(?:approved|accepted|won|awarded|completed?)\b/i;

/** The steps of an earlier page, with those that came since; one that the contractor took off stays off. */
function renewSteps(block: Block, gathered: Gathered, ticks: Ticks): { block: Block; news: string[] } {
  const open = approvalSteps(gathered);
  const decided = new Map(
    (['change_order', 'bid'] as const).flatMap((type) =>
      gathered[type].map((record) => [approvalId(type, record.id), firstText(record, 'status', 'outcome')] as const),
    ),
  );
  // What was agreed otherwise is done, and what was declined or deleted asks nobody any more.
  const news: string[] = [];
  const rows = (block.rows ?? []).flatMap((row): BlockRow[] => {
    const now = open.find(({ id }) => id === row.id);
    const { done: isTicked, at = '' } = ticks[row.id ?? ''] ?? {};
    // It was approved and has been opened again, or was ticked by somebody who can't approve it: the page asks anew.
    if (now && (row['agreed'] || (isTicked && at > (row.doneAt ?? '')))) {
      news.push(now.label ?? '');
      const isOwn = row['made'] !== hashOf(row.label ?? '');
      return [{ ...row, ...(!isOwn && { label: now.label, made: now['made'] }), agreed: false, done: false, doneAt: at }];
    }
    // A new price, say, unless the contractor worded the step.
    if (now && now.label !== row.label && row['made'] === hashOf(row.label ?? '')) {
      news.push(now.label ?? '');
      return [{ ...row, label: now.label, made: now['made'] }];
    }
    if (now || !/^(?:co|bid)_/.test(row.id ?? '')) return [row];
    return agreed.test(decided.get(row.id ?? '') ?? '') ? [{ ...row, done: true, agreed: true }] : [];
  });
  const known = new Set([...(block.brought ?? []), ...rows.map(({ id }) => id)]);
  const added = open.filter(({ id }) => !known.has(id));
  const brought = open.flatMap(({ id }) => id ?? []);
  return { block: { ...block, rows: [...rows, ...added], brought }, news: [...news, ...added.flatMap(({ label }) => label ?? [])] };
}

/** The blocks of a page that was published earlier, as the job stands now; `ticks` are its readers'. What the contractor wrote in them stays. */
export function renewBlocks(blocks: readonly Block[], gathered: Gathered, ticks: Ticks = {}): { blocks: Block[]; news: string[] } {
  const now = new Map(projectBlocks(gathered).map((block) => [block.made?.as, block]));
  const steps = blocks.find(({ kind }) => kind === 'tasks');
  const news: string[] = [];
  const renewed = blocks.map((block): Block => {
    if (block === steps) {
      const more = renewSteps(block, gathered, ticks);
      news.push(...more.news);
      return more.block;
    }
    const { made, body = '', title = '' } = block;
    const fresh = made && made.hash === hashOf(body) ? now.get(made.as) : undefined;
    if (!fresh || fresh.body === body) return block;
    news.push(title);
    return { ...block, body: fresh.body ?? '', made: fresh.made };
  });
  return { blocks: renewed, news };
}

/** What a reader finds in a list of projects, however its links are dressed up. */
const saidIn = ({ title, body = '', rows = [] }: Block): string =>
  JSON.stringify([title, body, rows.map(({ label, url }) => [label, url])]);

/** The projects of a customer, for the page of the whole account: those with a page of their own lead there. */
export async function customerBlocks(
  app: App,
  companyId: string,
  rooms: readonly Zone[],
): Promise<{ blocks: Block[]; projects: number; notLive: number; firstAt?: string }> {
  const { store } = app;
  const company = store.get('company', companyId);
  if (!company) return { blocks: [], projects: 0, notLive: 0 };
  const [linked, name] = [new Set(store.getLinked(companyId)), comparable(displayName('company', company))];
  const rows = await store.findLiteSoon(projects, ['client', 'clientId', 'clientIdRef', 'clientRef', 'companyId']);
  const own = rows.filter((row) => {
    const client = clientIdOf(row);
    // Another customer may have the same name.
    const isNamed = name !== '' && comparable(row.client) === name && !store.get('company', client);
    return linked.has(row.id) || client === companyId || isNamed;
  });
  const found = store.findLeanIds(
    projects,
    own.map(({ id }) => id),
  );
  const addressOf = ({ id }: AnyRecord): string =>
    rooms.find((room) => room.entityType === 'project' && room.entityId === id && room.url && isLive(room))?.url ?? '';
  const live = found.filter(addressOf);
  const notLive = found.filter((project) => !addressOf(project));
  const linkRows = live
    .slice(0, most.projects)
    .map((project) => ({ id: `pj_${project.id}`.slice(0, 60), label: lineOf(project), url: addressOf(project) }));
  const others = notLive
    .slice(0, most.projects)
    .map((project) => `• ${lineOf(project)}`)
    .join('\n');
  const links: Block = { kind: 'links', title: 'Your projects', tab: 'Your projects', rows: linkRows };
  const section: Block = { kind: 'section', title: live.length ? 'Also underway' : 'Your projects', body: others };
  const blocks = [...(live.length ? [links] : []), ...(others ? [section] : [])].map((block, _, { length: of }): Block => {
    return { id: _rbId(), audIds: [], ...block, made: { as: 'projects', hash: hashOf(saidIn(block)), of } };
  });
  const [firstAt = ''] = found.map(({ createdAt = '' }) => createdAt).toSorted();
  return { blocks, projects: found.length, notLive: notLive.length, firstAt };
}

/** The blocks of a customer's page with their projects as these stand now, unless its owner wrote in that list or took it off. */
export async function renewCustomerBlocks(
  app: App,
  companyId: string,
  blocks: readonly Block[],
  publishedAt: string = '',
): Promise<{ blocks: Block[]; news: string[] } | undefined> {
  const old = blocks.filter(({ made }) => made?.as === 'projects');
  const [first] = old;
  if (old.some((block) => block.made?.hash !== hashOf(saidIn(block)))) return undefined;
  const pages = await app.store.find('prospect_room', { entityType: 'project' });
  const { blocks: all, firstAt = '' } = await customerBlocks(app, companyId, pages);
  // Whoever published before the first project came can't have taken the list off.
  if (!first) return publishedAt && firstAt > publishedAt ? { blocks: [...blocks, ...all], news: ['Your projects'] } : undefined;
  // Of a list in two parts, one may have been taken off.
  const isWhole = old.length >= (first.made?.of ?? 0);
  const fresh = all.filter(({ kind }) => isWhole || old.some((block) => block.kind === kind));
  if (fresh.map(saidIn).join() === old.map(saidIn).join()) return undefined;
  // What its owner chose for the list holds on: where it stands, who sees it, and the pictures of its links.
  const dressed = fresh.map((block): Block => {
    const { title, body, rows, made } = block;
    const before = old.find(({ kind }) => kind === block.kind);
    const links = rows?.map((row) => ({ ...before?.rows?.find(({ id }) => id === row.id), ...row }));
    return before
      ? { ...before, title, made, ...(body !== undefined && { body }), ...(links && { rows: links }) }
      : { ...block, audIds: first.audIds };
  });
  const renewed = blocks.flatMap((block) => (block === first ? dressed : old.includes(block) ? [] : block));
  return { blocks: renewed, news: ['Your projects'] };
}
