import { ask } from '#core/page/ask.ts';
import type { Html } from '#core/page/html.ts';
import { type RecordHit, type RecordQuery, recordSearch } from '#book/search/shared/record-search.ts';

/** Searches once the typing pauses, and shows what was found; an answer that comes after more was typed is dropped. Until then the place is busy. */
export function pausedSearch(pause: number): (place: HTMLElement | null, query: RecordQuery, write: (found: RecordHit[]) => Html) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (place, query, write) => {
    clearTimeout(timer);
    if (place) place.ariaBusy = 'true';
    const own = (timer = setTimeout(async () => {
      const answer = await ask(recordSearch, query);
      if (!place || timer !== own) return;
      place.innerHTML = write(answer.ok ? answer.results : []).text;
      place.ariaBusy = 'false';
      place.hidden = false;
    }, pause));
    if ((query.q ?? '').length >= 2) return;
    clearTimeout(timer);
    timer = undefined;
    place?.replaceChildren();
    if (place) place.hidden = true;
  };
}
