import { expect, test } from 'vitest';
import { _cmParseDate } from './money-in-mail.ts';
import { _digestGist } from './commerce.ts';
import { _mailExtractOrder } from './orders.ts';
import { _mailExtractReceipt } from './receipts.ts';
import { _inferPlaceKind, _placeKinds, _placeLogoFromMail } from './places.ts';

test('a batch of mail is summed up, each mail in its first kind', () => {
  const subjects = [
    '20% off',
    'Your order has shipped',
    'Free shipping all week',
    'Invoice 12 is due',
    'Reminder: your visit',
    'Wholesale',
  ];
  expect(_digestGist([...subjects.map((subject) => ({ subject })), { subject: 'Your order', out: true }])).toBe(
    '1 shipping update · 1 bill · 1 appointment · 2 promos · 1 sent · 1 other',
  );
  expect(_digestGist([])).toBe('');
});

test.each([
  ['1/3', '2027-01-03'],
  ['12/25', '2026-12-25'],
  ['Dec. 20', '2027-12-20'],
  ['3/4/25', '2025-03-04'],
  ['January 5th, 2024', '2024-01-05'],
  ['Sept 9 at noon', '2027-09-09'],
  ['2026-02-03T23:59:00Z', '2026-02-03'],
  ['2/31', ''],
  ['Order 12', ''],
])('"%s", read on 28 December, is %s', (text, day) => expect(_cmParseDate(text, '2026-12-28T12:00:00')).toBe(day));

test('a bill that was due at the end of the year is not due a year later', () => {
  expect(_cmParseDate('Dec 30', '2027-01-02T12:00:00')).toBe('2026-12-30');
});

test('a receipt’s amount is its largest, and shipping mail is no receipt', () => {
  const body = 'Tea $4.50, cups $12, tray $1,020.00. Total $1,036.50. Win $1,000,000';
  expect(_mailExtractReceipt({ subject: 'Your receipt', body }, 'Shop')).toEqual({ payee: 'Shop', amount: 1036.5 });
  expect(_mailExtractReceipt({ subject: 'Receipt: it has shipped', body }, 'Shop')).toBeUndefined();
});

test.each([
  ['Your receipt', 'Subtotal $17.00 Total $18.55 Cash $50.00 Change $31.45', 18.55],
  ['Thank you for your payment', '<td>Amount</td><td>$120.00</td> Your available credit is $8,000.00', 120],
  ['Your receipt', 'You paid €49.90. Give a friend $10.00', null],
  ['Payment received', 'You received a payment of $45.00 USD from Ann Lee', undefined],
  ['Payment received', 'Tom Vance paid invoice 2201. Total $900.00', undefined],
  ['Receipt for your payment', 'Amount paid: $120.00 Total loan amount $9,000.00', 120],
  ['Your receipt', 'Total $45.00 Free credit -$45.00 Amount paid $0.00', null],
  ['Please send us the receipt', 'Lunch was $50.00', undefined],
  ['eReceipt from Orlick Hardware', 'Total $54.12', 54.12],
  ['Your Tuesday morning trip with Orlick Cabs', 'Total $14.92', 14.92],
  ['Your trip with Orlick Air is coming up', 'Add a bag for $40.00', undefined],
])('“%s: %s” is a receipt of %s', (subject, body, amount) => expect(_mailExtractReceipt({ subject, body }, 'Shop')?.amount).toBe(amount));

test('an order has a number, tracking or a status', () => {
  const order = (subject: string, html = ''): ReturnType<typeof _mailExtractOrder> => _mailExtractOrder({ subject, html }, 'Shop');
  const ups = '1Z999AA10123456784';
  expect(order('Order confirmation', 'Thank you.')).toBeUndefined();
  expect(order('Your bill for your order 123456')).toBeUndefined();
  expect(order('Order confirmation', `<p>Order #AB-1234. Order total $2,000,000 Grand total: <b>$1,299.00</b> ${ups} ${ups}`)).toEqual({
    retailer: 'Shop',
    orderNo: 'AB-1234',
    status: 'ordered',
    amount: 1299,
    tracking: [{ carrier: 'UPS', number: ups, url: `https://www.ups.com/track?tracknum=${ups}` }],
  });
  const numbers = ['1', '2', '3', '4'].map((digit) => digit.repeat(12));
  const shipped = order('Out for delivery', `FedEx 55-${'5'.repeat(12)} ${numbers.join(' ')}`);
  expect([shipped?.status, shipped?.tracking.map(({ number }) => number)]).toEqual(['out for delivery', numbers.slice(0, 3)]);
  expect(order('Delivered', numbers[0])).toMatchObject({ tracking: [], amount: null });
  expect(order('New order #1043 from Dana Cole', 'You received a new order. Total $87.00')).toBeUndefined();
  expect(order('Your new order from Thai Basil is on its way', 'Order #1044')?.orderNo).toBe('1044');
  expect(order('We received your order! #W10461', 'Total $20.00')?.orderNo).toBe('W10461');
  expect(order('Your Orlick.com order of “Tea”', 'Order #1045')?.orderNo).toBe('1045');
  expect(order('Update: Package scheduled for delivery tomorrow', ups)?.status).toBe('shipped');
  expect(order('Delivery attempted: your package', ups)?.status).toBe('shipped');
  expect(order('Our year, delivered', 'Read the report')).toBeUndefined();
  expect(order('Order confirmation #88123', 'Item total $10.00 Order total (2 items): $54.10')?.amount).toBe(54.1);
  expect(order('Your order #1042 could not be delivered', 'Subtotal: $99.00 Total: $79.00')).toMatchObject({
    orderNo: '1042',
    status: 'shipped',
    amount: 79,
  });
});

test.each([
  ['Order confirmation #LH-20931', 'Subtotal €139.00 Shipping €4.95 Order total: €143.95', 'LH-20931 ordered €143.95'],
  ['Your Etsel purchase from ClayByMo', 'Your order number is 2299102. Order total: £34.50', '2299102 ordered £34.50'],
  ['Deine Bestellung 100-88231 wurde versandt', 'Zwischensumme: 114,95 € Gesamtsumme: 119,95 €', '100-88231 shipped 119,95 €'],
  ['Bedankt voor je bestelling 4711-22', 'Verzendkosten € 2,95 Totaal: € 27,94', '4711-22 ordered € 27,94'],
  ['Je pakket wordt vandaag bezorgd', 'Bestelnummer: 4711-22', '4711-22 out for delivery '],
  ['Je pakket is bezorgd', 'Je bestelling 4711-22 ligt bij de buren, nr. 14.', '4711-22 delivered '],
  ['Votre commande est en route', 'Commande n° 5512. Total : 1 029,90 €', '5512 shipped 1 029,90 €'],
  ['Din pakke er leveret', 'Ordrenummer 88123. I alt 412,50 kr.', '88123 delivered 412,50 kr.'],
  ['Wo bleibt Ihre Lieferung?', 'Wir warten auf Bestellung 4711.', undefined],
  ['Je retour is ontvangen', 'Bestelling 998877', '998877 ordered '],
  ['Bestellung 8812', 'Bitte liefern Sie bis Freitag. Summe 4.300,00 €', undefined],
])('an order abroad: “%s”', (subject, body, read) => {
  const order = _mailExtractOrder({ subject, body }, 'Shop');
  expect(order && `${order.orderNo} ${order.status} ${order.asked ?? ''}`).toBe(read);
});

test('a receipt in another currency says its sum as it is written', () => {
  const read = (body: string) => _mailExtractReceipt({ subject: 'Your receipt', body }, 'Shop');
  expect(read('Premium Individual Total €10.99. Give a friend $5.00')).toEqual({ payee: 'Shop', amount: null, asked: '€10.99' });
  expect(read('We hebben je betaling van € 186,40 ontvangen.')?.asked).toBe('€ 186,40');
  expect(read('Total excl. VAT €100.00 VAT €21.00 Total €121.00')?.asked).toBe('€121.00');
});

test('the user’s kinds of places change and follow the built-in ones', () => {
  const kinds = _placeKinds({ placeKinds: [{ key: 'SHOP', label: '', hidden: true }, { key: 'Pet Care!', hidden: true }, { key: '?' }] });
  expect([kinds[0], kinds.at(-1), kinds.length]).toEqual([
    { ..._placeKinds({})[0], hidden: true },
    { key: 'petcare', label: 'petcare', icon: 'building', sections: ['bills', 'orders', 'appointments'], builtin: false },
    10,
  ]);
  expect(_placeKinds({})[0]).not.toHaveProperty('hidden');
});

test.each([
  [{ url: 'BayDental.example' }, { bills: 1 }, 'provider high name and mail agree'],
  [{ name: 'Bay Dental' }, { orders: 5 }, 'provider medium name looks like it'],
  [{ name: 'Zahnarztpraxis Dr. Orlick' }, { appts: 1 }, 'provider high name and mail agree'],
  [{ name: 'Stadtwerke Lindau' }, {}, 'utility medium name looks like it'],
  [{ name: 'Orlick' }, { orders: 3 }, 'shop high 3 orders'],
  [{ name: 'Orlick' }, { orders: 1, appts: 1, bills: 1 }, 'provider medium appointments and bills'],
  [{ name: 'Orlick' }, { bills: 1 }, 'other low not enough signal yet'],
])('%o with %o is guessed as %s', (company, counts, guess) =>
  expect(Object.values(_inferPlaceKind(company, counts)).join(' ')).toBe(guess),
);

test('a place’s mark is a picture that came with its mail', () => {
  const picture = (name: string, bytes = 900): object => ({ name, cid: 'c', mime: 'image/png', b64: name[0]!.repeat(bytes / 0.75) });
  expect(
    _placeLogoFromMail({ attachments: [picture('tiny', 600), picture('spacer.gif'), { ...picture('photo'), cid: '' }] }),
  ).toBeUndefined();
  expect(_placeLogoFromMail({ inlineImgs: [picture('photo')], attachments: [picture('Logo')] })).toMatch(/^data:image\/png;base64,LLL/);
});
