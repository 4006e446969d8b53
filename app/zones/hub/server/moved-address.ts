// The user or somebody of their side has another address: live pages tell that one, and personal links stay as they are.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AddressMove } from '#team/sharing/server/door.ts';
import { tableName } from '#core/shared/records.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Viewer, ZonePayload } from '../shared/payload.ts';
import { isLive } from '../shared/zone.ts';
import { publishing } from './door.ts';

const drafts = tableName('room_draft');

/** A customer's address is their contact's, which only the user changes. */
const isOwnSide = ({ id = '', kind }: Viewer): boolean => id.startsWith('team:') || kind === 'sender';

/** A section that is for some readers alone names those of the own side by their address. */
function renamed<Held>(held: Held, { from, to }: AddressMove): Held {
  const [before, now] = [from, to].map((address) => JSON.stringify(`team:${address}`)) as [string, string];
  const text = JSON.stringify(held ?? null);
  return text.includes(before) ? (JSON.parse(text.replaceAll(before, () => now)) as Held) : held;
}

function readdressed(before: ZonePayload, move: AddressMove): ZonePayload | undefined {
  const { from, to } = move;
  const content = renamed(before, move);
  const isThem = (person?: { email?: string }): boolean => plainAddress(person?.email) === from;
  const moved = <Person extends { email?: string }>(person: Person): Person => (isThem(person) ? { ...person, email: to } : person);
  const { sharedBy, team, viewers = {} } = content;
  const readers = Object.entries(viewers).filter(([, viewer]) => isThem(viewer) && isOwnSide(viewer));
  if (!isThem(sharedBy) && !team?.some(isThem) && !readers.length && content === before) return undefined;
  return {
    ...content,
    ...(sharedBy && { sharedBy: moved(sharedBy) }),
    ...(team && { team: team.map(moved) }),
    viewers: { ...viewers, ...Object.fromEntries(readers.map(([ref, viewer]) => [ref, moved(viewer)])) },
  };
}

async function tellPages(move: AddressMove, app: App): Promise<void> {
  const { store, log } = app;
  for (const { id } of await store.findLiteSoon(drafts, [])) {
    const draft = store.get(drafts, id);
    const next = draft && renamed(draft, move);
    if (next && next !== draft) await store.put(drafts, next);
    await pause();
  }
  for (const row of await store.findLiteSoon('prospect_room', ['roomToken', 'unpublishedAt', 'teamZone'])) {
    if (row.teamZone) continue;
    await pause();
    const { content, rawBlocks } = store.get('prospect_room', row.id) ?? {};
    const blocks = renamed(rawBlocks, move);
    if (blocks !== rawBlocks) await store.patch('prospect_room', row.id, { rawBlocks: blocks });
    const next = isLive(row) && content && readdressed(content, move);
    if (!next) continue;
    await app
      .use(publishing)
      .republish(row.id, (now) => readdressed(now, move), { quiet: true })
      .catch(async (error: unknown) => {
        log(`[zones] ${row.id} tells a new address with its next publish: ${reasonOf(error)}`);
        await store.patch('prospect_room', row.id, { content: next });
      });
  }
}

/** Whoever verifies an address doesn't wait for all of their pages. */
export function followAddress(move: AddressMove, app: App): unknown {
  return move.isOwn ? app.after('a new address on live pages', 0, () => tellPages(move, app)) : tellPages(move, app);
}
