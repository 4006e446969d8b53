/** A call of the page's to the shell, and the shell's answer on its way back. */
export interface Asked {
  id: number;
  message: string;
  argument: unknown;
}
/** What happens to a page that only the page knows. */
export type Told = { focused: boolean } | { zoomed: 'in' | 'out' } | { pressed: number };

type Own = Record<string, (...given: unknown[]) => void>;

/** Runs in the app's pages: puts the bridge's functions on `window`. */
export function addBridge(messages: Record<string, string>, binding: string): void {
  if (window.top !== window) return;
  const own = window as unknown as Own;
  const waiting = new Map<unknown, (answer: unknown) => void>();
  let last = 0;
  for (const [name, message] of Object.entries(messages)) {
    own[name] = (argument) =>
      new Promise((done) => {
        waiting.set(++last, done);
        own[binding]?.(JSON.stringify({ id: last, message, argument }));
      });
  }
  own[`${binding}Answer`] = (id, answer) => {
    waiting.get(id)?.(answer);
    waiting.delete(id);
  };
}

/** Runs beside the page's own scripts, which can't reach it. */
export function watchPage(binding: string): void {
  if (window.top !== window) return;
  const tell = (told: Told): void => (window as unknown as Own)[binding]?.(JSON.stringify(told));
  const focus = (): void => tell({ focused: document.hasFocus() });
  // A document that loads into a window with the focus gets no event of it.
  for (const moment of ['focus', 'blur', 'load']) addEventListener(moment, focus);
  focus();
  const wheel = (event: WheelEvent): void => {
    if (!event.ctrlKey) return;
    event.preventDefault();
    tell({ zoomed: event.deltaY < 0 ? 'in' : 'out' });
  };
  addEventListener('wheel', wheel, { passive: false });
}

/** Runs beside the page's own scripts: the browser hands the notice to the system. */
export function showNotice(binding: string, id: number, title: string, body: string): void {
  const notice = new Notification(title, { body, silent: true });
  notice.addEventListener('click', () => (window as unknown as Own)[binding]?.(JSON.stringify({ pressed: id })));
}
