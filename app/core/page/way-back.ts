// Brings what was just taken out of a list back to its place there.
import { call, expose } from './handlers.ts';
import { showToast } from './toast.ts';

/** By its id, which another window's copy of the list has too; an entry without one is known by itself. */
const keyOf = (entry: object): unknown => ('id' in entry ? entry.id : entry);

/** What was taken out, by its toast, with all that stood before it: also what had been taken out by then, and may be back. */
const gone = new Map<string, { key: unknown; before: unknown[]; putBack(): void }>();

/** Says with `title` what is gone from the place `at`, with a press that brings it back there. */
export function offerBack<Entry extends object>(
  title: string,
  { list, at, entry, redrawn }: { list(): Entry[] | undefined; at: number; entry: Entry; redrawn(): void },
): void {
  const key = keyOf(entry);
  const goneBefore = [...gone.values()].flatMap((one) => (one.before.includes(key) ? [] : [one.key]));
  const before = [...(list() ?? []).slice(0, at).map(keyOf), ...goneBefore];
  const id = crypto.randomUUID();
  function putBack(): void {
    const now = list();
    if (!now) return void showToast({ kind: 'error', title: 'It can’t come back', msg: 'What it stood on is gone.' });
    now.splice(now.findLastIndex((one) => before.includes(keyOf(one))) + 1, 0, entry);
    redrawn();
  }
  gone.set(id, { key, before, putBack });
  showToast({ id, kind: 'info', title, actionLabel: 'Undo', onclickJs: call('_putBack', id), duration: 9000 });
}

function _putBack(id: string): void {
  const one = gone.get(id);
  gone.delete(id);
  one?.putBack();
}
declare module './handlers.ts' {
  interface Handlers {
    _putBack: typeof _putBack;
  }
}
expose({ _putBack });
