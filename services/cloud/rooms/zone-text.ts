// A zone as plain text, for a mail.
import type { HomeCard } from '#packs/homes/shared/home-card.ts';
import '#packs/homes/shared/zone-payload.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { isShownTo, rowsShownTo, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { PublishedComponent, ShownBrief } from '#zones/hub/shared/component.ts';
import type { RoomState } from '#zones/hub/shared/operations.ts';
import type { QaEntry, Viewer, ZonePayload } from '#zones/hub/shared/payload.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { withoutMarks } from '#zones/reader-page/shared/markdown.ts';

const joined = (parts: unknown[], between: string): string => parts.filter((part) => typeof part === 'string' && part).join(between);
/** An update begins with its day. */
const begun = /^(\d{4}-\d\d-\d\d) ·\s*/;

const dayText = (text = ''): string => (/^\d{4}-\d\d-\d\d$/.test(text) ? nearDay(text) : text);

function rowLine({ label = '', item, headline, price, due, note, blurb, url }: BlockRow): string {
  const [start, day] = begun.exec(label) ?? [''];
  const line = joined([label.slice(start.length), item, headline, price, dayText(due), note, blurb, url?.startsWith('http') && url], ' · ');
  return line && `- ${joined([dayText(day), line], ' · ')}`;
}

function briefText({ summary, whatTheyDo = [], priorities = [], people = [] }: Partial<ShownBrief>): string {
  const who = people.map(({ name, title }) => joined([name, title], ', '));
  return joined([summary, ...[...whatTheyDo, ...priorities, ...who].map((line) => `- ${line}`)], '\n');
}

function componentText({ title, summary, data = {} }: PublishedComponent): string {
  const { text, brief, groups = [], columns = [], rows = [], items = [] } = data;
  const scores = groups.flatMap(({ metrics }) => metrics.map(({ label, value }) => `- ${label}: ${value}`));
  const cells = rows.length ? [columns, ...rows].map((row) => `- ${joined(row, ' · ')}`) : [];
  const listed = items.map((one) => `- ${joined([one.title, one.subtitle, one.url], ' · ')}`);
  return joined([title, brief ? briefText(brief) : text || summary, ...scores, ...cells, ...listed], '\n');
}

const homeRows = (homes: readonly HomeCard[] = []): BlockRow[] => homes.map(({ label, price, sub }) => ({ label, price, note: sub }));

function blockText(block: Block): string {
  const { kind, note, body, rows = [], calls = [], threads = [], name, tagline, location, site, blurb, examples = [], url, calUrl } = block;
  const parts = [
    name,
    tagline,
    location,
    site,
    blurb,
    ...(kind === 'component' ? ((block.items ?? []) as PublishedComponent[]).map(componentText) : []),
    !rows.length && note,
    body,
    ...[...rows, ...examples].map(rowLine),
    rows.length > 0 && note,
    ...calls.map((call) => joined([call.title, call.summary, call.url], '\n')),
    ...threads.map(({ subject, msgs }) => joined([subject, ...msgs.map((mail) => `${mail.from}: ${mail.body}`)], '\n')),
    calUrl || url,
  ];
  const text = joined(parts, '\n');
  return text && joined([titleOf(block).toUpperCase(), text], '\n');
}

/** The sections that this reader is shown. */
export function zoneText(payload: ZonePayload, viewer: Viewer | undefined): string {
  const { blocks, overview, sections = [], tasks = [], listings, fits } = payload;
  const older = [{ title: 'Overview', body: overview }, { title: 'Plan', rows: tasks.map((step) => ({ ...step })) }, ...sections].map(
    (one) => ({
      ...one,
      kind: 'section',
    }),
  );
  const isShown = (block: Block): boolean => block.kind !== 'qa' && isShownTo(block, viewer?.id);
  // The homes of a buyers' page stand beside its sections.
  const homes = new Map([
    ['bz_listings', homeRows(listings)],
    ['bz_fits', homeRows(fits)],
  ]);
  const shown = (blocks?.length ? blocks : older)
    .filter(isShown)
    .map((block: Block) => ({ ...block, rows: homes.get(block.kind) ?? block.rows }));
  return withoutMarks(joined(shown.map(blockText), '\n\n'));
}

export function qaText(
  { blocks, qa: published = [] }: ZonePayload,
  { questions, answers }: Pick<RoomState, 'questions' | 'answers'>,
  viewer: Viewer | undefined,
): string {
  const own = rowsShownTo(blocks, 'qa', viewer?.id)?.map(({ q, a }): QaEntry => ({ q, a }));
  const answered = published.filter(({ at }) => at);
  const qa = own ? [...own.filter(({ q }) => !answered.some((one) => one.q === q)), ...answered] : published;
  const waiting = questions.filter(({ at }) => !qa.some((entry) => entry.at === at)).map(({ text, at }) => ({ q: text, at }));
  const threads = [...qa, ...waiting].map((entry: QaEntry) => {
    const given = [
      ...(entry.answers?.length ? entry.answers : [entry]).map(({ a }) => a),
      ...answers.filter(({ qid }) => qid === entry.at).map(({ text }) => text),
    ];
    return joined([`Q: ${entry.q ?? ''}`, ...given.map((text) => text && `A: ${text}`)], '\n');
  });
  return withoutMarks(threads.join('\n\n'));
}
