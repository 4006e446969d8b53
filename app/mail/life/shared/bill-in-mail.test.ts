import { expect, test } from 'vitest';
import { billInMail } from './bill-in-mail.ts';

const card = 'Statement balance: $2,310.44 Minimum payment due: $35.00 Payment due date: 01/15/2027';

test.each([
  ['Your December statement is available', card, [2310.44, '2027-01-15']],
  ['Your statement is ready to view', 'Ending balance $10,432.11', undefined],
  ['Invoice 2201 from Lark Studio LLC', 'Balance due $1,500.00 Due 01/03/2027', [1500, '2027-01-03']],
  ['Your invoice from Lark Software', 'Amount paid $20.00', undefined],
  ['Your payment due date has changed', 'It is the 15th of each month now.', undefined],
  ['Invoice INV-2201 from Lark Studio is due', 'Amount due USD 1,500.00 Due January 3', [1500, '2027-01-03']],
  ['Your bill is ready', 'Total amount due $82.10 by January 12, 2027', [82.1, '2027-01-12']],
  ['Payment past due', 'The invoice of $300.00 was due on 12/1.', [300, '2026-12-01']],
  ['Your bill is ready', 'Amount due: £82.10 Due date: 03/01/2027', [null, '2027-01-03']],
  ['Your bill is ready', 'Amount due: 82,10 EUR Due date: 15.01.2027', [null, '2027-01-15']],
  ['Your bill is ready', 'Amount due $82.10 Due Date 24-Jan-2027', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Amount Due | Due Date | Account number\n$82.10 | 01/24/2027 | 1234', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Your automatic payment of $82.10 will be made on January 24, 2027.', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Your bill total $82.10. Auto Pay is scheduled for Jan 24', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Balance forward $0.00. Please pay $82.10 by 5:00 PM on Jan 24', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Amount due: $1.250,00 Due 2027/01/24', [null, '2027-01-24']],
  ['Your statement is ready', 'Account balance: -$32.10. No payment needed.', undefined],
  ['New payment request from Harbor Electric - invoice 10233', 'DUE 01/20/2027 $3,480.55', [3480.55, '2027-01-20']],
  ['Your bill is ready', 'Invoice Date | Due Date | Amount Due\n01/04/2027 | 01/24/2027 | $82.10', [82.1, '2027-01-24']],
  ['Your bill is ready', 'Amount due $82.10. Invoice date: 01/04/2027 Due date: 01/24/2027', [82.1, '2027-01-24']],
  ['Invoice from Lark Studio (0012)', 'Amount due $450.00 Due on receipt', [450, '']],
  ['Lark Studio sent you an invoice', 'Amount due $450.00 Due January 15, 2027', [450, '2027-01-15']],
  ['You have a new bill from Orlick Health', 'Balance $120.00. Pay by January 30, 2027', [120, '2027-01-30']],
  ['Your eBill from Harbor Water is here', 'Amount due $45.10 Due date 01/20/2027', [45.1, '2027-01-20']],
  ['Rent due reminder', 'Your rent of $1,900.00 is due on 1/1.', [1900, '2027-01-01']],
  ['Payment reminder', 'Your payment of $312.00 is due on January 5.', [312, '2027-01-05']],
  ['You have a new billing statement from Orlick Health', 'Balance due $75.00', [75, '']],
  ['Utility Bill Notification', 'Your bill of $98.12 is due January 20, 2027', [98.12, '2027-01-20']],
  ['Ihre Rechnung Nr. 4711', 'Rechnungsbetrag: 84,30 € Fällig am 15.01.2027', [null, '2027-01-15']],
  ['Ihre neue Mobilfunk-Rechnung', 'Der Betrag von 29,99 € wird am 05.01.2027 abgebucht.', [null, '2027-01-05']],
  ['Ihre Rechnung zur Bestellung 4711', 'Sie haben mit Kreditkarte bezahlt.', undefined],
  ['Votre facture du 28/12/2026', 'Montant à payer : 1 029,90 € À régler avant le 12/01/2027', [null, '2027-01-12']],
  ['Facture n° F2026-118', 'Net à payer : 389,90 € Échéance : 15/01/2027', [null, '2027-01-15']],
  ['Rechnung Dezember 2026', 'Zu zahlen: 1.089 € Fällig am 18. Januar 2027', [null, '2027-01-18']],
  ['Rechnung 2026-044', 'Auf der Rechnung über € 3.692,05 fehlt unsere Bestellnummer.', undefined],
  ['Din faktura fra Harbor El', 'Beløb 412,50 kr. Forfalder den 20. januar 2027', [null, '2027-01-20']],
  [
    'Je factuur van december staat klaar',
    'Te betalen bedrag: € 186,40. Het bedrag wordt op 06-01-2027 automatisch afgeschreven.',
    [null, '2027-01-06'],
  ],
  ['Herinnering: betaal vóór 3 januari 2027', 'U heeft een openstaande aanslag van € 312,00.', [null, '2027-01-03']],
  ['Factuur 2026-1187', 'Bedrag € 38,75, te voldoen binnen 14 dagen.', [null, '']],
  ['Factuur 2026-1187', 'Op de factuur ontbreekt ons bestelnummer.', undefined],
  ['Vraag over uw factuur 2026-041', 'Het bedrag van € 4.300,00 betalen wij uiterlijk 15-01-2027. Klopt dat?', undefined],
  ['Uw factuur 2026-041', 'Wij betalen € 4.300,00 uiterlijk 15-01-2027.', undefined],
  ['Payment reminder sent to Acme Foods', 'Amount due $900.00', undefined],
  ['Invoice 2201 to Acme Foods is overdue', 'Amount due $900.00. Send a reminder.', undefined],
  ['Payment past due', 'Acme Foods has not paid invoice 2201 ($900.00).', undefined],
])('“%s: %s” asks for %j', (subject, body, asked) => {
  const bill = billInMail({ subject, body, date: '2026-12-21T10:00:00Z' });
  expect(bill && [bill.amount, bill.due]).toEqual(asked);
});

test.each([
  ['Amount due: £82.10 Due date: 03/01/2027', '£82.10'],
  ['vom 28.12.2026. Netto 934,49 € MwSt. 65,41 € Rechnungsbetrag: € 1.234,50 Zahlbar bis 14.01.2027', '€ 1.234,50'],
  ['Der Betrag von 29,99 € wird am 05.01.2027 abgebucht.', '29,99 €'],
  ['Montant à payer : 1 029,90 € À régler avant le 12/01/2027', '1 029,90 €'],
  ['Beløb 412,50 kr. Forfalder den 20. januar 2027', '412,50 kr.'],
  ['Btw € 32,35. Te betalen bedrag: € 186,40', '€ 186,40'],
  ["Amount due CHF 1'200.00", "CHF 1'200.00"],
  ['Amount due $82.10, about 75,30 €', ''],
])('a bill in another currency says its sum as it is written: %s', (body, asked) => {
  expect(billInMail({ subject: 'Ihre Rechnung Nr. 4711 is due', body, date: '2026-12-21T10:00:00Z' })?.asked).toBe(asked);
});
