// What was typed on an event's card and is not saved yet. A redraw of the card shows it again.
import { on } from '#core/page/handlers.ts';

const draft = { event: '', values: new Map<string, string>() };

/** Typed for an event, by the control's id. Another event's draft goes. */
export function draftFor(event: string, id: string, typed: string): void {
  if (draft.event !== event) draft.values.clear();
  draft.event = event;
  draft.values.set(id, typed);
}

export function draftOf(event: string): ReadonlyMap<string, string> {
  return draft.event === event ? draft.values : new Map();
}

/** What was saved is no draft any more; what was typed meanwhile waits for the next save. */
export function settleDraft(event: string, saved: ReadonlyMap<string, string>): void {
  if (draft.event !== event) return;
  for (const [id, value] of saved) if (draft.values.get(id) === value) draft.values.delete(id);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

export function _epType(id: string, typed: string): void {
  draftFor(on._entityDetailState?.id ?? '', id, typed);
  clearTimeout(waiting);
  waiting = setTimeout(() => on._epPreviewRefresh(), 300);
}
