import { expect, test } from 'vitest';
import { _docTextReceipt } from './receipt.ts';

test('a receipt is read as it is written where it comes from', () => {
  const read = (text: string): unknown[] => {
    const { total, date } = _docTextReceipt(text, 'a.pdf') ?? {};
    return [total, date];
  };
  expect(read('Harbor Inn\n3/7/2024\nTotal $1,204.50')).toEqual([1204.5, '2024-03-07']);
  expect(read('Café Lune\n13/07/2024\nTotal 1 234,56 €')).toEqual([1234.56, '2024-07-13']);
  // A count in a column of its own is no part of the amount.
  expect(read('Café Lune\nTotal\n2\n150,00 €')).toEqual([150, '']);
  expect(read("Konditorei\n13.07.2024\nTotal CHF 1'234.50")).toEqual([1234.5, '2024-07-13']);
  // The first total may be before tax, or the shop's name.
  expect(read('Café Lune\nTotal HT 1 000,00 €\nTVA 200,00 €\nTotal TTC 1 200,00 €')).toEqual([1200, '']);
  expect(read('TOTAL TEA & MORE\nOolong 19.99\nSubtotal 19.99\nTax 1.60\nTOTAL 21.59')).toEqual([21.59, '']);
  expect(_docTextReceipt('INVOICE # 2201\nLark Studio LLC\nTotal $12.00', 'a.pdf')?.merchant).toBe('Lark Studio LLC');
  expect(_docTextReceipt('DB\nSumme 89,90 €', 'Bahn.pdf')?.merchant).toBe('Bahn');
  const invoice = 'INVOICE\nBill To:\nIda Berg\nHarbor Electric LLC\nMarch 10, 2026\nTotal $3,464.00';
  expect(_docTextReceipt(invoice, 'a.pdf')).toMatchObject({ merchant: 'Harbor Electric LLC', date: '2026-03-10' });
  expect(read('Müller GmbH\n10/03/2026\nNettobetrag 1.050,00 €\nGesamtbetrag 1.249,50 €')).toEqual([1249.5, '2026-03-10']);
  expect(read('Gasthof Krone\n5. November 2026\nZwischensumme 1.040,00\nSumme EUR 1.049,90\nBar 1.100,00')).toEqual([1049.9, '2026-11-05']);
  expect(read('Bäckerei Lund\n3. März 2026\nSumme 12,40')).toEqual([12.4, '2026-03-03']);
  expect(read('Café Lune\nle 1er août 2026\nNet à payer 18,00 €')).toEqual([18, '2026-08-01']);
  expect(read('Taxi Huber\n12.12.2026 20:14\nZu zahlen 64,50 €')).toEqual([64.5, '2026-12-12']);
  expect(_docTextReceipt('Lark Studio LLC\nCREDIT NOTE CN-0031\nTotal -$250.00', 'a.pdf')).toBeNull();
  expect(read('Hotel Krone\nGesamtpreis 1.300 €')).toEqual([1300, '']);
  expect(read('Lark Studio\nTotal due on December 2, 2026 $127.19')).toEqual([127.19, '2026-12-02']);
  expect(_docTextReceipt('Receipt\nReceipt number 2345\nDate paid December 1, 2026\nLark, Inc.\nTotal 45 USD', 'a.pdf')).toMatchObject({
    merchant: 'Lark, Inc.',
    total: 45,
  });
  expect(read('Trattoria Lago\nTOTALE COMPLESSIVO 45,00\n03/12/2026 21:04')).toEqual([45, '2026-12-03']);
  expect(read('Harbor Inn\n45/45/2024\nTotal 12.00')).toEqual([12, '']);
});
