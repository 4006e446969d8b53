import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerContactData } from './contact-data.ts';
import { notes as notesService } from './door.ts';
import { answerNoteEdits } from './edit-note.ts';
import { answerEvaluate } from './evaluate.ts';
import { makeFinders } from './find-record.ts';
import { followNote } from './follow-note.ts';
import { healOrphans } from './heal-orphans.ts';
import { answerInternal } from './internal.ts';
import { readNote } from './read-note.ts';
import { answerQuickNote } from './quick-note.ts';
import { answerRelateNote } from './relate-note.ts';
import { healGuests, healStatuses, place } from './place.ts';
import { _syncEntityNotes } from './sync-notes.ts';
import { answerTimeline, rowOf } from './timeline.ts';
import { readTags } from './with-people.ts';
import { makeWriters } from './writers.ts';

export const notes: ServerFeature = {
  services: [
    provide(notesService, (app) => ({
      ...makeWriters(app),
      ...makeFinders(app),
      followNote: (note) => followNote(app, note),
      readNote: (text) => readNote(app, text),
      _syncEntityNotes: (...given) => _syncEntityNotes(app, ...given),
    })),
  ],
  routes: [
    ...answerContactData,
    ...answerNoteEdits,
    answerQuickNote,
    answerRelateNote,
    answerEvaluate,
    ...answerTimeline,
    ...answerInternal,
  ],
  tables: {
    indexed: {
      note: ['entityId', 'companyId', 'contactId', 'opportunityId'],
      activity: ['entityId', 'companyId', 'contactId', 'opportunityId', 'oppId', 'source'],
    },
  },
  rowsByRecord: { timeline_hidden: (id, type) => rowOf(type, id) },
  beforeWrite: place,
  start(app) {
    app.after('reading whom activities tag, for the first record that is opened', 1000, () => readTags(app.store));
    // Makes the index of addresses, where there is none yet, before anybody waits for an answer.
    app.use(notesService);
    app.after('filing notes on the partner they name', 25_000, () => healOrphans(app));
    app.after('the words for what is done', 28_000, () => healStatuses(app.store));
    app.after('who was at earlier meetings', 32_000, () => healGuests(app));
  },
};
