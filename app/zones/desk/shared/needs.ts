import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import type { Need, NeedType } from './routes.ts';

/** What waits only until the owner has looked. */
const NEW_KINDS = new Map<string, NeedType>([
  ['note', 'note'],
  ['comment', 'note'],
  ['form', 'form'],
  ['request', 'request'],
  // On a page that is down; elsewhere it waits for its answer.
  ['question', 'request'],
  ['see', 'request'],
  ['drop', 'file'],
  ['task', 'task'],
  ['ping', 'ping'],
]);
/** A step that was unticked waits for nothing, nor does a home that nobody wants to see any more. */
const canBeUndone = new Set(['task', 'see']);

export function needOf({
  kind,
  answered,
  threadTail,
  quoteOpen,
  isNew,
  done,
  asks,
  isTheirs,
  isDown,
  text = '',
}: ZoneEvent): NeedType | undefined {
  if (asks === false || isTheirs) return undefined;
  if (kind === 'question' && (answered || threadTail === false)) return undefined;
  if (kind === 'question' && !isDown) return 'question';
  if (kind === 'quote') return quoteOpen ? 'pricing' : undefined;
  const type = isNew && (done || !canBeUndone.has(kind)) ? NEW_KINDS.get(kind) : undefined;
  return type === 'note' && /(^|\s)@[a-z]/i.test(text) ? 'mention' : type;
}

export const cut = (text: string | undefined, most: number): string => (text ?? '').slice(0, most);
export const subjectOf = ({ taskLabel, formTitle, category, label, acctName }: ZoneEvent): string =>
  taskLabel || formTitle || category || label || acctName || '';

/** The step that an act ticked, whoever did; or the home that one reader asked to see. */
const undoneKey = ({ roomId, kind, taskId, about, ref, name }: ZoneEvent): string =>
  JSON.stringify([roomId, kind, taskId ?? [about, ref || name]]);

/** The acts that wait for the owner, without what was taken back since. */
export function waiting(items: ZoneEvent[]): { item: ZoneEvent; type: NeedType }[] {
  const takenBack = new Map<string, string>();
  for (const item of items) {
    if (!canBeUndone.has(item.kind) || item.done) continue;
    const key = undoneKey(item);
    if (item.at > (takenBack.get(key) ?? '')) takenBack.set(key, item.at);
  }
  return items.flatMap((item) => {
    const type = needOf(item);
    const isUndone = canBeUndone.has(item.kind) && item.at <= (takenBack.get(undoneKey(item)) ?? '');
    return type && !isUndone ? { item, type } : [];
  });
}

/** The newest first. */
export function needs(items: ZoneEvent[]): Need[] {
  const found = waiting(items).map(({ item, type }): Need => ({
    type,
    roomId: cut(item.roomId, 80),
    roomName: cut(item.roomName, 160),
    entityId: cut(item.entityId, 80),
    entityType: cut(item.entityType, 40),
    url: cut(item.url, 400),
    at: cut(item.at, 40),
    name: cut(item.name, 120),
    text: cut(item.text, 600),
    label: cut(subjectOf(item), 200),
    did: cut(item.did, 200),
    variant: cut(item.variant, 20),
  }));
  return found.sort((a, b) => b.at.localeCompare(a.at));
}
