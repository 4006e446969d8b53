// Notices that offer to take back what was just done.
import { isDoubleClick } from './double-click.ts';
import { call, expose } from './handlers.ts';
import { showToast, type ToastOptions } from './toast.ts';

/** How each thing is taken back, by its toast; the latest is the last. */
const waysBack = new Map<string, { said: ToastOptions; undo(): unknown }[]>();

function show(id: string): void {
  const said = waysBack.get(id)?.at(-1)?.said;
  if (said) showToast({ duration: 9000, ...said, id, actionLabel: 'Undo', onclickJs: call('_putBack', id) });
}

/**
 * Says what was done, with a press that takes it back. What is done again and again has one `id`: its notice tells the
 * latest, and once that is taken back, the one before.
 */
export function offerUndo(said: ToastOptions, undo: () => unknown, id: string = crypto.randomUUID()): void {
  const earlier = document.getElementById(id) ? (waysBack.get(id) ?? []) : [];
  waysBack.set(id, [...earlier, { said, undo }]);
  show(id);
}

function _putBack(id: string): void {
  // The second half of a double click would take back the one before, too.
  if (isDoubleClick()) return;
  const latest = waysBack.get(id)?.pop();
  show(id);
  latest?.undo();
}
declare module './handlers.ts' {
  interface Handlers {
    _putBack: typeof _putBack;
  }
}
expose({ _putBack });

/** By its id, which another window's copy of the list has too; an entry without one is known by itself. */
const keyOf = (entry: unknown): unknown => (entry instanceof Object && 'id' in entry ? entry.id : entry);

/** What was taken out of lists, with all that stood before it: also what had been taken out by then, and may be back. */
const gone = new Set<{ key: unknown; before: unknown[] }>();

/** Says with `title` what is gone from the place `at`, with a press that brings it back there. */
export function offerBack<Entry>(
  title: string,
  { list, at, entry, redrawn }: { list(): Entry[] | undefined; at: number; entry: Entry; redrawn(): void },
): void {
  const key = keyOf(entry);
  const goneBefore = [...gone].flatMap((one) => (one.before.includes(key) ? [] : [one.key]));
  const before = [...(list() ?? []).slice(0, at).map(keyOf), ...goneBefore];
  const taken = { key, before };
  gone.add(taken);
  offerUndo({ kind: 'info', title }, () => {
    gone.delete(taken);
    const now = list();
    if (!now) return void showToast({ kind: 'error', title: 'It can’t come back', msg: 'What it stood on is gone.' });
    now.splice(now.findLastIndex((one) => before.includes(keyOf(one))) + 1, 0, entry);
    redrawn();
  });
}
