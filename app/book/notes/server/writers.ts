import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { Notes } from './door.ts';
import { accountOf } from './place.ts';

export function newId(prefix: 'Note' | 'Act'): string {
  return `${prefix}-${randomBytes(4).toString('hex')}`;
}

/** The ids and times that every note and activity has, the caller's own first. */
function filed<Type extends { id?: string; cardId?: string; date?: string }>(
  given: Type,
  prefix: 'Note' | 'Act',
  entityType: string,
  entityId: string,
) {
  const id = given.id || newId(prefix);
  return { ...given, id, cardId: given.cardId || `Card-${id}`, entityType, entityId, date: given.date || new Date().toISOString() };
}

export function makeWriters({ store, log }: App): Pick<Notes, 'addNoteToEntity' | 'addActivityToEntity'> {
  function orNull(name: string): (error: Error) => null {
    return (error) => {
      log(`[${name}] ${error.message}`);
      return null;
    };
  }

  return {
    async addNoteToEntity(entityType, entityId, note) {
      if (!entityType || !entityId) return null;
      const companyId = note.companyId || accountOf(store, entityType, entityId) || '';
      return store.put('note', { ...filed(note, 'Note', entityType, entityId), companyId }).catch(orNull('addNoteToEntity'));
    },
    async addActivityToEntity(entityType, entityId, activity) {
      if (!entityType || !entityId) return null;
      return store.put('activity', filed(activity, 'Act', entityType, entityId)).catch(orNull('addActivityToEntity'));
    },
  };
}
