import { keep, kept } from '#core/page/kept.ts';

const storedUnder = 'zovira_home_room';

/** What fills only after the first drawing: the widgets over the greeting, and all that follows the chat. */
function lateParts(main: HTMLElement): [above: HTMLElement | null, below: HTMLElement | null] {
  return [main.querySelector<HTMLElement>('.dash-slots'), main.querySelector<HTMLElement>('#dashNext')];
}

function heightsOf(main: HTMLElement): number[] {
  const [above, below] = lateParts(main);
  const chat = main.querySelector('#dashInputArea')?.getBoundingClientRect().bottom ?? 0;
  return [above?.offsetHeight ?? 0, below ? Math.max(0, below.getBoundingClientRect().bottom - chat) : 0].map(Math.round);
}

/** Keeps the room that these parts took the last time, so that the greeting and the chat stay where they are drawn. */
export function keepRoom(main: HTMLElement): void {
  const last = (kept(storedUnder) ?? '').split(' ').map(Number);
  for (const [at, part] of lateParts(main).entries()) if (last[at]) part?.style.setProperty('min-height', `${last[at]}px`);
}

/** All parts are there: they take what room they need. */
export function giveRoom(main: HTMLElement): void {
  for (const part of lateParts(main)) part?.style.removeProperty('min-height');
  if (main.checkVisibility()) keep(storedUnder, heightsOf(main).join(' '));
}
