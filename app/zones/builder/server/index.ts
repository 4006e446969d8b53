import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { isTableName } from '#core/shared/records.ts';
import { heirs } from '#book/records/server/door.ts';
import type { Publication } from '#zones/hub/server/door.ts';
import { zonesLike } from '#zones/hub/shared/zone.ts';
import { clearDraft, readDraft, readPrefill, saveDraft, type ZoneKey } from '../shared/routes.ts';
import { answerAiFill } from './ai-fill.ts';
import { answerAsk } from './ask/answer-ask.ts';
import { onPreview, onPublish } from './ask/ask.ts';
import { documentPieces, makeDocumentPieces } from './ask/context.ts';
import { answerExamples } from './examples.ts';
import { answerHighlights, showHighlights } from './highlights.ts';
import { answerLaunch } from './launch.ts';
import { answerParty } from './party.ts';
import { prefill } from './prefill.ts';
import { answerTemplates } from './templates.ts';

const key = {
  entityType: z
    .string()
    .optional()
    .transform((type) => type || 'company'),
  entityId: z.string().min(1),
  variant: z.string().default(''),
  roomId: z.string().optional(),
};
const blocks = z.array(z.looseObject({ kind: z.string() }));
const snapshot = z.object({
  v: z.literal(1),
  blocks,
  fields: z.array(z.object({ k: z.string(), c: z.boolean().optional(), v: z.string().optional() })),
});

/** A zone keeps its draft when a merge takes it to another record; what was never published belongs to its record. */
const draftId = ({ entityType, entityId, variant, roomId }: ZoneKey): string =>
  ['Draft', ...(roomId ? [roomId] : [entityType, entityId, variant])].join('_');

/** Whoever knows no zone, such as the walk to a new one, means that of the record, which may have been published meanwhile. */
async function draftOf(given: ZoneKey, app: App): Promise<string> {
  const sent = onFile(given, app);
  const zones = sent.roomId ? [] : await app.store.find('prospect_room', { entityId: sent.entityId });
  return draftId({ ...sent, roomId: sent.roomId || zonesLike(zones, sent)[0]?.id });
}

/** The builder may stand open on a record that was merged meanwhile. */
function onFile<Sent extends ZoneKey>(sent: Sent, { use, store }: App): Sent {
  const { entityType = 'company', entityId } = sent;
  return isTableName(entityType) && store.get(entityType, entityId) ? sent : { ...sent, entityId: use(heirs)(entityId) };
}

/** The banner, the chat and the business case as the seller has them now. */
async function addBesides(publication: Publication, app: App): Promise<void> {
  showHighlights(publication.payload, app.store.get('prospect_room', publication.fields.id ?? ''));
  await onPublish(publication, app);
}

export const zoneBuilder: ServerFeature = {
  services: [provide(documentPieces, makeDocumentPieces)],
  routes: [
    ...answerTemplates,
    ...answerAsk,
    ...answerHighlights,
    ...answerLaunch,
    answer(readPrefill, key, (sent, app) => prefill(onFile(sent, app), app)),
    answer(readDraft, key, async (sent, app) => {
      const stored = app.store.get('room_draft', await draftOf(sent, app));
      if (!stored) return { ok: true };
      if (!snapshot.safeParse(stored.snapshot).success) return { ok: true, corrupt: true };
      return { ok: true, draft: { savedAt: stored.savedAt, bytes: stored.bytes, snapshot: stored.snapshot } };
    }),
    answer(saveDraft, { ...key, snapshot }, async (given, app) => {
      const [id, sent] = [await draftOf(given, app), onFile(given, app)];
      const bytes = Buffer.byteLength(JSON.stringify(sent.snapshot));
      await app.store.put('room_draft', { id, ...sent, bytes, savedAt: new Date(app.now()).toISOString() });
      return { ok: true, bytes };
    }),
    answer(clearDraft, key, async (sent, app) => {
      await app.store.remove('room_draft', await draftOf(sent, app));
      return { ok: true };
    }),
    answerAiFill,
    answerParty,
    ...answerExamples,
  ],
  tables: { indexed: { company: ['_customerExample'] } },
  rowsByRecord: { room_draft: (entityId, entityType) => draftId({ entityType, entityId, variant: '' }) },
  zones: {
    async beforePublish(publication, { rawBlocks }, app) {
      publication.fields.rawBlocks = blocks.safeParse(rawBlocks).data;
      publication.fields.writtenAt = new Date(app.now()).toISOString();
      await addBesides(publication, app);
    },
    beforeRenew: addBesides,
    async beforePreview(payload, stored, app) {
      showHighlights(payload, stored);
      if (stored) await onPreview(payload, stored, app);
    },
  },
};
