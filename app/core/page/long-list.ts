import { noServer } from './ask.ts';

/** How long the page works on a list before keys and drawing get their turn. */
const sliceMs = 6;

/** For loops over many rows: called in each round, it gives keys and drawing their turn when one is due. */
export function makePause(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < sliceMs) return undefined;
    return new Promise((next) => {
      setTimeout(() => {
        since = performance.now();
        next();
      });
    });
  };
}

/**
 * Takes in a list that the server writes with its rows on lines of their own, while it comes and in steps that never
 * hold up a key. `take` is given some rows at a time, with the rest of the answer, whose list named `key` is empty.
 */
export async function readLongList<Row, Answer extends object>(
  answer: Response,
  key: string,
  take: (rows: Row[], rest: Answer) => void,
): Promise<void> {
  const reader = answer.body?.pipeThrough(new TextDecoderStream()).getReader();
  const pause = makePause();
  let text = '';
  let rest: Answer | undefined;
  for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
    text += piece.value;
    const end = text.lastIndexOf('\n');
    if (end < 0) continue;
    const from = rest ? 0 : text.indexOf('\n') + 1;
    rest ??= JSON.parse(`${text.slice(0, from)}]}`) as Answer;
    // A line that more will follow ends with a comma.
    const last = text.charAt(end - 1) === ',' ? end - 1 : end;
    if (last > from) take(JSON.parse(`[${text.slice(from, last)}]`) as Row[], rest);
    text = text.slice(end + 1);
    await pause();
  }
  if (rest) return;
  const whole = JSON.parse(text) as Answer & { [key: string]: Row[] };
  take(whole[key] ?? [], whole);
}

/** A long list as it was read last; by its tag the server tells whether anything in it changed. */
export interface HeldList<Item> {
  tag: string;
  rows: Item[];
}

/** Reads a long list, each row made an item; `before` itself while nothing in it changed. Throws a sentence when it can't be had. */
export async function readAgain<Row, Answer extends object, Item>(
  address: string,
  key: string,
  itemOf: (row: Row, rest: Answer) => Item,
  before?: HeldList<Item>,
): Promise<HeldList<Item>> {
  const answer = await fetch(address, before && { headers: { 'if-none-match': before.tag } }).catch(() => {
    throw new Error(noServer);
  });
  if (before && answer.status === 304) return before;
  if (!answer.ok) throw new Error(((await answer.json().catch(() => ({}))) as { error?: string }).error || `HTTP ${answer.status}`);
  const rows: Item[] = [];
  await readLongList<Row, Answer>(answer, key, (some, rest) => {
    for (const row of some) rows.push(itemOf(row, rest));
  });
  return { tag: answer.headers.get('etag') ?? '', rows };
}
