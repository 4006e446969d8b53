// A note in a shared account is also a note on the record that the room stands for.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _roomOwnedByMe } from '../../shared/room-rules.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { taggedHere } from './tagged.ts';

declare module '#book/notes/shared/note.ts' {
  interface Note {
    /** The item of a shared account that it was filed from, and that account. */
    sharedFromNode?: string;
    sharedFromRoom?: string;
  }
}

const origin = 'shared-room';

/** The same on each install: colleagues who share the account file it each, and must come to one note. */
function filedId(nodeId: string, roomId: string): string {
  return `Note-${createHash('sha256').update(`${roomId} ${nodeId}`).digest('hex').slice(0, 16)}`;
}

/** The record that the user made of the room's account, or joined it to, on accepting. */
export async function copyOf({ store }: App, room: SharedRoom): Promise<AnyRecord | null> {
  const { id, rootType = '', copyId = '' } = room;
  if (!isTableName(rootType)) return null;
  return store.get(rootType, copyId) ?? (await store.find(rootType, { sharedFromRoom: id }))[0] ?? null;
}

export interface RoomNotes {
  rootFor(room: SharedRoom | null): Promise<{ type: Table; id: string } | null>;
  file(room: SharedRoom | null, item: SharedNode): Promise<Note | null>;
  fileIn(roomId: string, item: SharedNode): Promise<Note | null>;
  /** A note that was written on the account and shared later stays. */
  unfile(nodeId: string, roomId: string): Promise<boolean>;
}

export function makeRoomNotes(app: App): RoomNotes {
  const { store } = app;

  async function filedCopy(sharedFromNode: string, roomId: string): Promise<Note | undefined> {
    return (await store.find('note', { sharedFromNode })).find(({ sharedFromRoom }) => sharedFromRoom === roomId);
  }

  async function rootFor(room: SharedRoom | null): ReturnType<RoomNotes['rootFor']> {
    const type = room?.rootType ?? '';
    if (!room || type === 'team' || !isTableName(type)) return null;
    // Anybody can send a room that names a record of the user's; that counts once it is accepted.
    if (!room.accepted && !_roomOwnedByMe(room, app.loadConfig())) return null;
    const root = store.get(type, room.rootOriginId || firstText(room, 'rootId')) ?? (await copyOf(app, room));
    // A lead that was converted goes on as a contact.
    const lead = type === 'lead' && root && store.get('lead', root.id);
    return lead && lead.converted && lead.contactId ? { type: 'contact', id: lead.contactId } : root && { type, id: root.id };
  }

  async function file(room: SharedRoom | null, item: SharedNode): Promise<Note | null> {
    const { id, entityType, payload = {}, label = '' } = item;
    const text = firstText(payload, 'text', 'content') || label.trim();
    const root = entityType === 'note' && text ? await rootFor(room) : null;
    if (!room?.rootType || !root || !id || store.get('note', item.originRef?.id || firstText(payload, 'id'))) return null;

    const said = {
      text,
      noteType: firstText(payload, 'noteType', 'kind') || 'note',
      isTranscript: Boolean(payload['isTranscript']),
      mentions: taggedHere(app, room, payload['mentions']),
      author: firstText(payload, 'author'),
      authorEmail: firstText(payload, 'authorEmail'),
    };
    const filed = await filedCopy(id, room.id);
    if (filed) return store.patch('note', filed.id, said, { onlyChanges: true });
    // The user deleted it from their own notes.
    if (room.copies?.[id]) return null;
    const date = firstText(payload, 'createdAt') || item.sharedAt || new Date(app.now()).toISOString();
    // Whoever shares the account reads it there, so it is none of the user's own.
    const shared = { sharedFromNode: id, sharedFromRoom: room.id, sharedRoomIds: [room.id], sharedToRoom: true };
    const createdBy = said.author || item.sharedBy;
    const note = { ...said, ...shared, id: filedId(id, room.id), origin, createdAt: date, date, createdBy };
    return app.use(notes).addNoteToEntity(root.type, root.id, note);
  }

  return {
    rootFor,
    file,
    fileIn: (roomId, item) => file(store.get('shared_room', roomId), item),
    async unfile(nodeId, roomId) {
      const filed = await filedCopy(nodeId, roomId);
      if (filed?.origin !== origin) return false;
      return store.remove('note', filed.id).then(
        () => true,
        () => false,
      );
    },
  };
}
