// From what the builder sends to what readers get.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { hex } from '#core/shared/colour.ts';
import { isTableName } from '#core/shared/records.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { ownName } from '#core/shared/self.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { hasAudience, type Block, type BlockRow, type PublishedThread } from '../../shared/blocks.ts';
import { publishedComponent } from '../../shared/component.ts';
import { cut, openingOf } from '../../shared/cut.ts';
import { isPicked, type AccountThread } from '../../shared/material.ts';
import type { AgendaEntry, PlanStep, PublishBody, ZonePayload } from '../../shared/payload.ts';
import { _qfTrim, headingIn, type QuoteGroup } from '../../shared/quote-fields.ts';
import type { Zone } from '../../shared/zone.ts';
import { accountOf } from '../account-of.ts';
import { zoneMaterial } from '../door.ts';
import { nextBuild } from '../next-build.ts';
import { stampLook } from '../service/rooms.ts';
import { fillLinkCards } from './link-cards.ts';
import { peopleOf, pictureAddress } from './people.ts';
import { freshMaterial, previewMaterial } from './preview-material.ts';

const mostAgenda = 20;
const mostThreads = 3;
const mostMessages = 12;

export function agenda({ agenda: list, agendaText = '' }: Pick<PublishBody, 'agenda' | 'agendaText'>): AgendaEntry[] {
  const ofLine = (line: string): Partial<AgendaEntry> => {
    const [first, label, who] = line.split('|').map((part) => part.trim());
    return label === undefined ? { label: first } : { time: first, label, who };
  };
  return (list ?? agendaText.split('\n').map(ofLine))
    .slice(0, mostAgenda)
    .flatMap(({ time, label, who }) => (label ? { time: cut(time, 20), label: cut(label, 160), who: cut(who, 60) } : []));
}

/** Tags alone: people also write `<5 °C`, and mail programs put addresses into such brackets. */
const markup = /<(?:\/?[a-z][\w:-]*(?:\s[^<>]*)?\/?|![^<>]*)>/gi;

/** Who wrote a mail, as a reader knows them: the address of a colleague is not for everyone on the page. */
function writerOf(from: string): string {
  const [writer] = _emailHeaderAddrs(from);
  return cut(writer?.name || writer?.email || from, 120);
}

function publishedThread({ subject, msgs }: AccountThread): PublishedThread {
  const words = (body: string): string => openingOf(body.replace(markup, ' ').replace(/\s+/g, ' ').trim(), 1200);
  // Who only sends a mail or a file on writes nothing of their own.
  const told = msgs.filter(({ body }) => words(body));
  return {
    subject: cut(subject, 160),
    msgs: told.slice(-mostMessages).map(({ dir, from, at, body }) => ({ dir, from: writerOf(from), at: cut(at, 30), body: words(body) })),
  };
}

/** A form's lines as its questions, with the headings beside them. */
function formOf(body: string): { fields: string[]; groups: QuoteGroup[] } {
  const form = { fields: [] as string[], groups: [] as QuoteGroup[] };
  for (const line of body.split('\n').map((text) => text.trim())) {
    const heading = headingIn(line);
    if (heading) form.groups.push({ label: heading, at: form.fields.length });
    else if (line && heading === undefined) form.fields.push(line);
  }
  return form;
}

/** Sellers write `calendly.com/ann`, which on a page leads nowhere. */
function withWholeAddresses(block: Block): Block {
  const whole = <Row extends { url?: string; image?: unknown }>(row: Row): Row => ({
    ...row,
    ...(row.url && { url: wholeAddress(row.url) }),
    ...(typeof row.image === 'string' && row.image.includes('/') && { image: wholeAddress(row.image) }),
  });
  const { rows, examples, calls, calUrl, base, logo } = block;
  return {
    ...whole(block),
    ...(base && { base: wholeAddress(base) }),
    ...(logo?.includes('/') && { logo: wholeAddress(logo) }),
    ...(rows && { rows: rows.map(whole) }),
    ...(examples && { examples: examples.map(whole) }),
    ...(calls && { calls: calls.map(whole) }),
    ...(calUrl && { calUrl: wholeAddress(calUrl) }),
  };
}

/** The steps with the time at which the seller last ticked or opened each, by what was published `before`. */
function withDoneAt<Step extends PlanStep & Pick<BlockRow, 'saidDone'>>(
  steps: readonly Step[],
  before: ReadonlyMap<string | undefined, PlanStep>,
  at: string,
): Step[] {
  return steps.map(({ saidDone, ...given }) => {
    const step = given as Step;
    // One of an older page has no id to be known by.
    if (!step.id) return step;
    const was = before.get(step.id);
    const [heldAt = '', givenAt = ''] = [was?.doneAt, step.doneAt];
    const doneAt = Boolean(step.done) !== (saidDone ?? Boolean(was?.done)) ? at : heldAt > givenAt ? heldAt : givenAt;
    return doneAt ? { ...step, doneAt } : step;
  });
}

const none = (): never[] => [];

/** Gives blocks what they only name. The record's mail and components are read once, when the first block asks. */
function makeResolver(
  app: App,
  { entityType = '', entityId, variant }: PublishBody,
  where: string,
  orNone: (error: Error) => never[] = none,
): (list?: Block[]) => Promise<Block[]> {
  const material = where === 'preview' ? app.use(previewMaterial) : freshMaterial(app);
  const readThreads = () => material.threads(entityType, entityId).catch(orNone);
  const readComponents = () => material.components(entityType, entityId).catch(orNone);
  let threads: ReturnType<typeof readThreads> | undefined;
  let found: ReturnType<typeof readComponents> | undefined;

  async function threadsFor(keys: string[]): Promise<PublishedThread[]> {
    const wanted = keys.slice(0, mostThreads);
    if (!wanted.length) return [];
    const picked = (await (threads ??= readThreads())).filter((thread) => isPicked(wanted, thread));
    return picked.map(publishedThread).filter(({ msgs }) => msgs.length);
  }

  async function componentsFor(block: Block): Promise<Block['items']> {
    const { componentIds: ids = [] } = block;
    const all = ids.length ? await (found ??= readComponents()) : [];
    // Only a zone for colleagues shows what is kept to the team, and only a section for chosen readers what is for such.
    const isFor = { all: true, aud: hasAudience(block), internal: Boolean(variant) };
    return all.filter(({ id, scope = 'all' }) => ids.includes(id) && isFor[scope]).map(publishedComponent);
  }

  async function resolved(given: Block): Promise<Block> {
    // What the seller calls their deal is for them alone.
    const { oppName: _, ...block } = withWholeAddresses(given);
    const { kind, threadKeys = [], body, quoteFields, quoteGroups } = block;
    if (kind === 'emails') return { ...block, threads: await threadsFor(threadKeys) };
    if (kind === 'component') return { ...block, items: await componentsFor(block) };
    if (kind === 'form' && body?.trim()) return { ...block, ...formOf(body) };
    if (!quoteFields) return structuredClone(block);
    const { fields, groups } = _qfTrim(quoteFields, cut, where, quoteGroups, app.log);
    return { ...block, quoteFields: fields, quoteGroups: groups };
  }

  return (list = []) => Promise.all(list.filter(({ hidden }) => !hidden).map(resolved));
}

/** The record that a zone is about, by its own name and its account's. */
export function subjectOf(app: App, subject: PublishBody): { entityName: string; companyName: string } {
  const type = subject.entityType || 'company';
  const record = isTableName(type) && app.store.get(type, subject.entityId);
  if (!record) throw new Refusal('The record that this zone is about is not on file any more.');
  const entityName = displayName(type, record);
  const account = accountOf(app, subject);
  return { entityName, companyName: account ? displayName('company', account) : firstText(record, 'company', 'client') || entityName };
}

/** A page's content with what its record holds now in the place of what it held. A failed read fails, for the page is up. */
export async function withFreshMaterial(
  app: App,
  { entityType, entityId = '', variant }: Pick<Zone, 'entityType' | 'entityId' | 'variant'>,
  content: ZonePayload,
): Promise<ZonePayload> {
  const type = entityType || 'company';
  if (!content.blocks || !isTableName(type) || !app.store.get(type, entityId)) return content;
  const resolve = makeResolver(app, { entityType: type, entityId, variant }, 'publish', (error) => {
    throw error;
  });
  const isOfRecord = ({ kind }: Block): boolean => kind === 'emails' || kind === 'component';
  const blocks = (await Promise.all(content.blocks.map((block) => (isOfRecord(block) ? resolve([block]) : block)))).flat();
  const autoEvents = await app.use(zoneMaterial)._roomAutoEvents(type, entityId, blocks);
  const { autoEvents: _, ...others } = content;
  return { ...others, blocks, ...(autoEvents.length > 0 && { autoEvents }) };
}

/** `stored` is what the zone last published: its readers keep their links, and it keeps its look unless the body picks one. */
export async function _roomBuildPayload(
  app: App,
  body: PublishBody,
  stored: ZonePayload = {},
  where: 'publish' | 'preview' = 'publish',
): Promise<ZonePayload> {
  const {
    entityType = '',
    entityId,
    goalDate,
    goalLabel = '',
    overview,
    sections,
    updates,
    qa,
    showContacts,
    accent,
    privacyPolicy,
    privacyUrl,
    privacyLabel,
  } = body;
  const config = app.loadConfig();
  const { companyName } = subjectOf(app, body);
  const resolve = makeResolver(app, body, where);
  const [blocks, cards, people] = await Promise.all([
    resolve(body.blocks),
    resolve(body.cards),
    peopleOf(app, body, stored.viewers ?? {}, where === 'preview'),
  ]);
  const autoEvents = await app.use(zoneMaterial)._roomAutoEvents(entityType, entityId, blocks);
  if (where === 'publish') await fillLinkCards(app, [...blocks, ...cards]);
  const { look, lookSet, siteLook, siteLookId } = stored;
  const publishedAt = nextBuild(app, stored);
  const stepsIn = (list: readonly Block[] = []): BlockRow[] => list.flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : []));
  const before = new Map(
    [...(stored.tasks ?? []), ...stepsIn(stored.blocks)].map((step): [string | undefined, PlanStep] => [step.id, step]),
  );
  const payload: ZonePayload = {
    title: body.title?.trim() || companyName,
    publishedAt,
    ...(body.variant === 'team' && { zoneKind: 'team' }),
    sharedBy: {
      name: ownName(config),
      company: firstText(config, 'companyName', 'orgName'),
      email: config.userEmail ?? '',
      phone: body.phone?.trim(),
    },
    companyName,
    ...people,
    // Without a day the page shows none, but the label is kept for the form.
    goal: goalDate || goalLabel ? { date: goalDate ?? '', label: goalLabel } : undefined,
    agenda: agenda(body),
    tasks: withDoneAt(body.tasks ?? [], before, publishedAt),
    blocks: blocks.map((block) => (block.kind === 'tasks' ? { ...block, rows: withDoneAt(block.rows ?? [], before, publishedAt) } : block)),
    cards,
    overview,
    sections,
    updates,
    qa,
    showContacts,
    docs: body.docs?.map(({ label = '', url = '' }) => ({ label, url: wholeAddress(url) })),
    ...(autoEvents.length > 0 && { autoEvents }),
    logoMine: pictureAddress(wholeAddress(body.logoMine)),
    logoTheirs: pictureAddress(wholeAddress(body.logoTheirs)),
    // Sellers write `teal`, or the digits as their brand's guide has them; the page wears `#rrggbb`.
    accent: accent && (hex(accent) || hex(`#${accent.trim()}`) || accent),
    privacyPolicy,
    privacyUrl: privacyUrl && wholeAddress(privacyUrl),
    privacyLabel,
    look,
    lookSet,
    siteLook,
    siteLookId,
  };
  stampLook(app, payload, config, body.look);
  return payload;
}
