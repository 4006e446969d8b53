// A zone as plain text, for a mail.
import { isShownTo, rowsShownTo, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { RoomState } from '#zones/hub/shared/operations.ts';
import type { QaEntry, Viewer, ZonePayload } from '#zones/hub/shared/payload.ts';
import { withoutMarks } from '#zones/reader-page/shared/markdown.ts';

const joined = (parts: unknown[], between: string): string => parts.filter((part) => typeof part === 'string' && part).join(between);

function rowLine({ label, item, headline, price, due, note, blurb, url }: BlockRow): string {
  const line = joined([label, item, headline, price, due, note, blurb, url?.startsWith('http') && url], ' · ');
  return line && `- ${line}`;
}

function blockText({ title, note, body, rows = [], calls = [] }: Block): string {
  const text = joined([note, body, ...rows.map(rowLine), ...calls.map((call) => joined([call.title, call.summary], '\n'))], '\n');
  return text && joined([title?.toUpperCase(), text], '\n');
}

/** The sections that this reader is shown. */
export function zoneText({ blocks, overview, sections = [], tasks = [] }: ZonePayload, viewer: Viewer | undefined): string {
  const older = [{ body: overview }, { title: 'Plan', rows: tasks.map((step) => ({ ...step })) }, ...sections].map((one) => ({
    ...one,
    kind: 'section',
  }));
  const isShown = (block: Block): boolean => block.kind !== 'qa' && isShownTo(block, viewer?.id);
  return withoutMarks(joined((blocks?.length ? blocks : older).filter(isShown).map(blockText), '\n\n'));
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
