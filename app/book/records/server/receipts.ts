import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import type { Receipts } from './door.ts';

const receiptTable = tableName('mail_receipt');

export function makeReceipts({ store }: App): Receipts {
  return {
    /** Counted anew from the receipts each time, so that one corrected or deleted counts no longer. */
    async _zvReceiptsRollup(type, id) {
      const filed = store
        .findLite(receiptTable, ['entityType', 'entityId', 'amount', 'status'])
        .filter((receipt) => String(receipt.entityType) === type && String(receipt.entityId) === id && receipt.status !== 'dismissed');
      const sum = filed.reduce((total, { amount }) => total + (Number(amount) || 0), 0);
      const rollup = { total: Math.round(sum * 100) / 100, count: filed.length };
      const record = store.get(type, id);
      if (record && (String(record.costTotal) !== String(rollup.total) || String(record.receiptCount) !== String(rollup.count))) {
        await store.patch(type, id, { costTotal: rollup.total, receiptCount: rollup.count }, { actor: 'system' }).catch(() => undefined);
      }
      return rollup;
    },
  };
}
