import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { captureStaged } from '../shared/capture.ts';
import { _captureOpen } from './capture.ts';

/** The rest of the page joins in first: the record opener and the search stand by then. */
const patienceMs = 900;

function openRecord(given: string): void {
  const at = given.indexOf(':');
  const [type, id] = [given.slice(0, at), given.slice(at + 1)];
  if (at < 1) return;
  setTimeout(() => void on._edGoRecordFor(type, id), patienceMs);
}

/** Takes a clip that waits on the server; nothing when another window took it. */
export async function takeStaged(token: string): Promise<void> {
  const answer = await ask(captureStaged, { token });
  if (answer.ok) _captureOpen({ ...answer, autoExtract: true });
}

/** Follows a link of the app's own, or a clip, that the page was opened with; once, for the address forgets it first. */
export async function _captureCheckUrl(): Promise<void> {
  const query = new URLSearchParams(location.search);
  const given = (['open', 'q', 'capture'] as const).find((key) => query.has(key));
  const value = query.get(given ?? '') ?? '';
  if (!given) return;
  history.replaceState(null, '', location.pathname + location.hash);
  if (given === 'open') return openRecord(value);
  if (given === 'q') return void setTimeout(() => void on._zvExternalSearch(value), patienceMs);
  if (value !== 'inline') return takeStaged(value);
  const text = query.get('ctext') ?? '';
  if (text) _captureOpen({ text, sourceUrl: query.get('csrc') ?? '', sourceTitle: query.get('ctitle') ?? '', autoExtract: true });
}
