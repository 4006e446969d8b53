import { route, type Route } from '#core/shared/route.ts';
import type { SomeElsewhere } from './commerce.ts';

/** One payment of the user's, from mail or from a file. */
export interface Receipt {
  id: string;
  payee?: string;
  amount?: number | string | null;
  /** What was paid in another currency, as the mail writes it; it is in no total. */
  asked?: string;
  date?: string;
  at?: string;
  notes?: string;
  /** `upload` for a file that the user brought; anything else came by mail. */
  source?: string;
  emailId?: string;
  filePath?: string;
  /** The document that it stands on. */
  docId?: string;
  entityType?: string;
  entityId?: string;
  status?: string;
}
export interface NewReceipt {
  companyId: string;
  payee: string;
  name: string;
  mime: string;
  date: string;
  /** A data address in base64. */
  data: string;
}

/** All receipts, the newest first; with `companyId` only those filed on that place. */
export const listReceipts: Route<{ companyId?: string; mode?: string }, { ok: true; receipts: Receipt[] } & SomeElsewhere> = route(
  'GET',
  '/api/receipts',
);
export const updateReceipt: Route<{ id: string; payee?: string; amount?: string; date?: string; notes?: string }, { ok: true }> = route(
  'POST',
  '/api/receipt/update',
);
export const uploadReceipt: Route<NewReceipt, { ok: true; receipt: Receipt }> = route('POST', '/api/receipt/upload');
export const receiptFile: Route<{ id: string }, unknown> = route('GET', '/api/receipt/file');
