// Files that readers left on their pages: looked at, and filed on the account.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { Refusal, type Reply } from '#core/server/reply.ts';
import { asShown, documentFiling } from '#book/documents/server/door.ts';
import { rooms, workZoneHelpers } from '#zones/hub/server/door.ts';
import { _wzDropSniff } from '#zones/hub/shared/dropped-file.ts';
import type { Drop, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { WorkZones } from './door.ts';

const lookedAtMs = 60_000;

export interface DroppedFile {
  drop: Drop;
  mime: string;
  bytes: Uint8Array;
}

/** Fetches a file and checks that it is what its reader's browser called it. */
export async function readDrop(app: App, zone: WorkZone, h: string): Promise<DroppedFile> {
  const drop = zone.drops?.find((one) => one.h === h);
  const room = app.store.get('prospect_room', zone.roomId ?? '')?.roomToken;
  if (!drop || !room) throw new Refusal('That file is not on this page.');
  const { mime, b64 } = await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomDropGet', room, h });
  const bytes = Buffer.from(b64, 'base64');
  const sniffed = _wzDropSniff(bytes, mime);
  if (!sniffed.ok) throw new Refusal(sniffed.error);
  return { drop, mime, bytes };
}

/** Shows a file as far as a window may show one that comes from outside; nothing of it stays. */
export async function showDrop(app: App, zone: WorkZone, h: string): Promise<Reply> {
  const { drop, mime, bytes } = await readDrop(app, zone, h);
  const folder = await mkdtemp(join(tmpdir(), 'zovira-drop-'));
  const path = join(folder, 'file');
  await writeFile(path, bytes);
  app.after('the file that was looked at', lookedAtMs, () => rm(folder, { recursive: true, force: true }));
  return asShown(app, path, drop.name, mime);
}

export async function fileDrop(
  app: App,
  zones: WorkZones,
  { id, h, accountId }: { id: string; h: string; accountId: string },
): Promise<string> {
  const zone = zones.get(id);
  if (!zone) throw new Refusal('This Work Zone is not on file any more.');
  if (!app.store.get('company', accountId)) throw new Refusal('That account is not on file.');
  const { mime, bytes } = await readDrop(app, zone, h);
  // The same file may have been left on several accounts, each of which gets it once.
  const left = (zones.get(id)?.drops ?? []).filter((one) => one.h === h);
  const drop = left.find(({ cid }) => cid === accountId) ?? left.find(({ saved }) => !saved) ?? left[0]!;
  if (drop.saved) throw new Refusal('That file is filed already.');
  // Claimed first, so that two presses file it once.
  const mark = (saved: boolean): Promise<WorkZone> =>
    zones.change(zone, ({ drops = [] }) => ({
      drops: drops.map((one) => (one.h === h && one.cid === drop.cid ? { ...one, saved } : one)),
    }));
  await mark(true);
  try {
    const filing = app.use(documentFiling);
    const { id: docId, filename } = await filing.file(
      { entityType: 'company', entityId: accountId, filename: drop.name, mimeType: mime },
      bytes,
      {
        source: 'work_zone',
      },
    );
    const path = await filing.pathOf(docId);
    if (path)
      await app
        .use(workZoneHelpers)
        ._wzQuarantine(path)
        .catch(() => {});
    return filename ?? drop.name;
  } catch (error) {
    await mark(false);
    throw error;
  }
}
