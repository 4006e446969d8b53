/** A document that was filed on an account goes into its brief by itself, once its text was read. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { type Document, ownerOf } from '#book/documents/shared/document.ts';
import { accountOf as buyerOf } from '#book/deals/shared/opportunity.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { accountBriefs, type BriefItem } from '../door.ts';

/** Records that belong to an account, so that what is filed on them does too. */
export const PERSONAL_TYPES: readonly string[] = ['contact', 'lead', 'opportunity', 'partner'];
export const MIN_TEXT = 40;

type Judged = Partial<Document> & { prepMeetingId?: unknown };

/** Why a document stays out of every brief; empty when it may go in. */
export function docSkipWhy(document: Judged | null | undefined): string {
  if (!document) return 'gone';
  const { extractedText = '', source, docCategory, prepMeetingId, receipt, entityType } = document;
  if (extractedText.trim().length < MIN_TEXT) return 'nothing readable in it';
  if (source === 'meeting_prep' || docCategory === 'Meeting prep' || prepMeetingId) return 'written by zovira from the brief';
  const isFolder = entityType && entityType !== 'company' && !PERSONAL_TYPES.includes(entityType);
  return receipt && isFolder ? 'a receipt in a folder' : '';
}

/** The account that a document is on, itself or through the person or the deal that it is filed on. */
export function accountOf({ store }: App, document: Document): string {
  const { entityType, entityId } = ownerOf(document);
  if (entityType === 'company') return store.get('company', entityId) ? entityId : '';
  if (entityType === 'partner') return entityId;
  if (entityType === 'opportunity') return buyerOf(store.get('opportunity', entityId) ?? {});
  const owner = isTableName(entityType) && PERSONAL_TYPES.includes(entityType) ? store.get(entityType, entityId) : null;
  return owner ? firstText(owner, 'companyId', 'partnerId') : '';
}

export const itemOf = (document: Document): BriefItem => ({
  kind: 'document',
  rec: { ...document },
  at: document.uploadedAt || document.createdAt || document.textExtractedAt || '',
});

/** Documents that arrive together wait for one another. */
const togetherMs = 4000;
const busyMs = 60_000;

export const docFold: Service<{ afterExtract(document: Document): void }> = service('documents on their way into briefs');

export function makeDocBrief(app: App): { afterExtract(document: Document): void } {
  const waiting = new Map<string, Set<string>>();

  async function fold(accountId: string): Promise<void> {
    const briefs = app.use(accountBriefs);
    if (briefs.busy(accountId)) return app.after('documents that wait for a brief', busyMs, () => fold(accountId));
    const ids = [...(waiting.get(accountId) ?? [])];
    waiting.delete(accountId);
    const documents = ids.map((id) => app.store.get('document', id)).filter((one) => one !== null && !docSkipWhy(one));
    const items = documents.map((one) => itemOf(one!));
    if (items.length) await briefs._briefFold(accountId, items).catch((error: unknown) => app.log(`[brief] documents: ${reasonOf(error)}`));
  }
  return {
    afterExtract(document) {
      const accountId = docSkipWhy(document) ? '' : accountOf(app, document);
      if (!accountId || !app.use(ai)._aiReady()) return;
      const others = waiting.get(accountId);
      if (others) return void others.add(document.id);
      waiting.set(accountId, new Set([document.id]));
      app.after('documents for a brief', togetherMs, () => fold(accountId));
    },
  };
}
